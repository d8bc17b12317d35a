import { join } from 'node:path';
import { ensureInstallId } from '../../engine-files/index.ts';
import { check, isDeviceId } from '../wire/fields.ts';

/** What boxes know this data root by, whichever profile asks. Throws "device-id-invalid", or why `.env` can't be written. */
export function deviceIdForBoxes(root: string, current: () => boolean): string {
  check(current(), 'device-id-invalid');
  const id = ensureInstallId(join(root, '.env'));
  check(isDeviceId(id), 'device-id-invalid');
  return id;
}
