import type { RunOutcome } from '../../../bridge/channels/install.ts';
import { runFailureKey } from '../../engine/index.ts';
import type { Message } from './install-check.ts';

/** Why an installation led nowhere. */
export interface InstallFailure {
  text: Message;
  /** The installer's or the engine's own last word, in its own language. */
  detail?: string;
  log: string;
  /** Another try with this package can't end otherwise. */
  hopeless?: boolean;
}

const PACKAGE_AT_FAULT = ['unknown-build', 'incomplete-build', 'payload-damaged'];

export function installFailure({ error, reason }: RunOutcome & { success: false }, log: string): InstallFailure {
  const lastWord = log
    .split('\n')
    .findLast((line) => line.startsWith('Error: '))
    ?.slice('Error: '.length);
  const hopeless = PACKAGE_AT_FAULT.includes(error);
  return { text: { key: runFailureKey(error) }, detail: reason ?? lastWord, log, hopeless };
}
