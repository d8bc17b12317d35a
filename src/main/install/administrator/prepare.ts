import type { AppWindow } from '../../../platform/types.ts';
import { redactInstallerText } from '../../engine-state/index.ts';
import { RunFailure } from '../run-failure.ts';
import type { AdministratorAccess } from './index.ts';

export interface PreparedAccess {
  /** First on the installer's search path, when there is a bridge for its calls of sudo. */
  folder?: string;
  env?: NodeJS.ProcessEnv;
  end(): Promise<void>;
}

/** Has the user's consent and password before the installer needs them. Only a refusal of the user stops the run. */
export async function prepareAdministrator(
  administrator: AdministratorAccess,
  parentWindow: AppWindow | undefined,
  tell: (text: string) => void,
): Promise<PreparedAccess> {
  tell('→ Checking administrator access...\n');
  const { cancelled, ok, stop } = await administrator.precacheSudoCredentials(parentWindow);
  if (cancelled) throw new RunFailure('password-cancelled');
  tell(
    ok
      ? '✓ Administrator access granted\n'
      : '⚠ Administrator password was not accepted. Continuing without — install may stall at the browser dependency step.\n',
  );
  try {
    const { folder, env, cleanup } = await administrator.setupAskpass(parentWindow);
    return { folder, env, end: () => cleanup().finally(stop) };
  } catch (error) {
    const reason = redactInstallerText(error instanceof Error ? error.message : String(error));
    tell(`\n[askpass] Could not set up GUI password bridge: ${reason}\n`);
    return { end: async () => stop() };
  }
}
