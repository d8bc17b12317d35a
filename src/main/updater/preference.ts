import { readFile } from 'node:fs/promises';
import { safeWriteFile } from '../shared-files/index.ts';

/** Whether updates are downloaded unasked: yes, until somebody switches it off. */
export function createAutoUpgradePreference(file: string) {
  return {
    async getAutoUpgradeEnabled(): Promise<boolean> {
      try {
        return JSON.parse(await readFile(file, 'utf8')).enabled !== false;
      } catch {
        return true; // never set, or no longer readable
      }
    },
    setAutoUpgradeEnabled(enabled: boolean): true {
      safeWriteFile(file, `${JSON.stringify({ enabled: enabled === true })}\n`, 0o600);
      return true;
    },
  };
}
