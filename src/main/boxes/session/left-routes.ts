import { editConfig, listProfileNames } from '../../engine-files/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { exists } from '../disk.ts';
import { forgetLeftRoutes } from '../planner/entries.ts';
import { configJournalFile } from '../store/journal.ts';

/** Takes the addresses of boxes that are gone out of all profiles: earlier versions left them there. Never rejects. */
export async function forgetFormerBoxes(): Promise<void> {
  for (const profile of await listProfileNames().catch(() => [])) {
    try {
      // An unsettled journal knows only the files that it left.
      if (exists(configJournalFile(profileHome(profile)))) continue;
      editConfig(profile, (config) => forgetLeftRoutes(config));
    } catch (error) {
      console.warn('[intranet] a former address stays in a profile:', (error as Error).name);
    }
  }
}
