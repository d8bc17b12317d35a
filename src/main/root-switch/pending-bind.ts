import { setTimeout as wait } from 'node:timers/promises';
import {
  accountTransitionBlocked,
  bindInstall,
  loadSession,
  verifyPersistedSessionForAccount,
} from '../accounts/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { getRootState, pointerText, readPointer, sameDir, writePointer } from '../roots/index.ts';

type PendingBindOutcome = 'none' | 'bound' | 'failed';

/** Binds the installation to the account, where a switch has left that to this launch. A failure leaves it to the next. */
export async function completePendingRootBind(timeoutMs = 8000): Promise<PendingBindOutcome> {
  const file = getRootState()?.pointerFile;
  const pointer = file ? readPointer(file) : null;
  if (!file || !pointer || pointer.kind === 'guest' || !pointer.pendingBind) return 'none';
  if (!sameDir(pointer.root, enginePaths.OSTREL_HOME)) return 'none';
  const token = loadSession();
  if (!token || !verifyPersistedSessionForAccount(token, pointer.accountId)) return 'failed';

  try {
    const bound = await Promise.race([bindInstall(token), wait(timeoutMs, undefined, { ref: false })]);
    if (!bound?.ok || accountTransitionBlocked() || loadSession() !== token) return 'failed';
    const now = readPointer(file);
    if (!now || pointerText(now) !== pointerText(pointer)) return 'failed';
    writePointer(file, { ...pointer, pendingBind: false });
    return 'bound';
  } catch {
    return 'failed'; // the pointer still promises it
  }
}
