import { randomUUID } from 'node:crypto';
import { setEnvValuesIn } from '../settings/env-file.ts';

/** The id by which services know this installation. It is made where the `.env` file has none, or an empty one. */
export function ensureInstallId(envFile: string): string {
  let id = '';
  setEnvValuesIn(envFile, (present) => {
    const known = present.QUORVEL_INSTALL_ID?.trim();
    id = known || randomUUID();
    return known ? {} : { QUORVEL_INSTALL_ID: id };
  });
  return id;
}
