/** A data root in which no engine runs, so that every change is written at once. Also for processes without a test runner. */
import { createManagedConfigSession } from './session/session.ts';
import type { ManagedSessionOptions } from './session/types.ts';
import { createSkillStore } from './skills/store.ts';
import { synchronizeBox } from './sync/synchronize.ts';
import type { BoxSyncRequest } from './sync/types.ts';

const artifact = { distribution: 'offline' } as const;

export function openSession(root: string, more: Partial<ManagedSessionOptions> = {}) {
  const idle = { locked: () => false, retireRuntimes: () => true, skillStore: createSkillStore(root) };
  return createManagedConfigSession({ identityRoot: root, profileDir: root, artifact, ...idle, ...more });
}

export function synchronizeWith(root: string, more: Partial<BoxSyncRequest> = {}) {
  const { profileDir = root, session = openSession(root, { profileDir }) } = more;
  const place = { identityRoot: root, profileDir, pythonPath: '/usr/bin/python3' };
  return synchronizeBox({ artifact, local: true, ...place, session, current: () => true, ...more });
}

export const disconnectFrom = (root: string, serial: string) => openSession(root).disconnect(serial);
