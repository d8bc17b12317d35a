import { textWhenFree } from '../../platform/files/index.ts';
import { safeWriteFile } from '../shared-files/index.ts';

/** Whether updates are downloaded unasked: yes, until somebody switches it off. */
export function createAutoUpgradePreference(file: string) {
  return {
    async getAutoUpgradeEnabled(): Promise<boolean> {
      try {
        return JSON.parse(textWhenFree(file)).enabled !== false;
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
