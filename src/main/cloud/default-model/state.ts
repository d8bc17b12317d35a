import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../../platform/files/index.ts';
import { readConfigDocument } from '../../engine-files/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { digest, safeWriteFile } from '../../shared-files/index.ts';

const STATUSES = ['reserved', 'pending', 'applied', 'abandoned'] as const;

/**
 * How far the choice of the default profile's first model has come: "reserved" by an installation that runs, "pending"
 * after it, and then for good "applied", or "abandoned" because somebody else has chosen.
 */
interface FirstInstallModelState {
  status: (typeof STATUSES)[number];
  /** Of the `model` block. The rest of the file doesn't count: the application itself writes there meanwhile. */
  modelDigest: string;
  /** Names the run that owes a pending choice. */
  generation?: string;
  /** The version of the catalog that the choice came from. */
  revision?: string;
}

const stateFile = () => join(enginePaths.OSTREL_HOME, 'catalog-default-state.json');

export const digestModel = (block: unknown) => digest(JSON.stringify(block ?? {}));
export const modelDigest = () => digestModel(readConfigDocument('default').model);

/** "damaged" may stand for any of them, so nothing is chosen over it. */
export function readState(): FirstInstallModelState | 'damaged' | undefined {
  if (!hasFirstModelState()) return undefined;
  try {
    const state = JSON.parse(textWhenFree(stateFile()));
    const { status, modelDigest, generation } = state;
    const hasSoundOwner = generation === undefined || (typeof generation === 'string' && generation !== '');
    return STATUSES.includes(status) && typeof modelDigest === 'string' && hasSoundOwner ? state : 'damaged';
  } catch {
    return 'damaged'; // not JSON, or not readable
  }
}

export const hasFirstModelState = () => existsSync(stateFile());
export const writeState = (state: FirstInstallModelState) => safeWriteFile(stateFile(), JSON.stringify(state));
export const removeState = () => removeWhenFree(stateFile());

/** Whether the first choice is still owed for the profile as it stands: no other automatic write may come before it. */
export function isCatalogDefaultPending(profile: string): boolean {
  const state = profile === 'default' ? readState() : undefined;
  if (typeof state !== 'object') return false;
  return (state.status === 'reserved' || state.status === 'pending') && state.modelDigest === modelDigest();
}
