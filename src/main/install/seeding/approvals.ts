import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { textWhenFree } from '../../../platform/files/index.ts';
import { listOf } from '../../../shared/record.ts';
import { editConfig } from '../../engine-files/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { safeWriteFile } from '../../shared-files/index.ts';

const MIGRATION = 'approvals-smart-v020';

const recordFile = () => join(enginePaths.OSTREL_HOME, '.quorvel-migrations.json');

/**
 * Lets the engine judge which commands need a question, once for each engine home: who chooses "manual" afterwards
 * keeps it. Whether `config.yaml` changed.
 */
export function bootstrapApprovals(): boolean {
  if (!existsSync(enginePaths.OSTREL_REPO) || appliedMigrations().includes(MIGRATION)) return false;
  try {
    const changed = editConfig(
      'default',
      (config) => {
        if ((config.get('approvals.mode') ?? 'manual') === 'manual') config.set('approvals.mode', 'smart');
      },
      { create: true },
    );
    recordMigration(MIGRATION);
    return changed;
  } catch {
    return false; // a file that the user is in the middle of; the next start tries again
  }
}

function appliedMigrations(): unknown[] {
  try {
    return listOf(JSON.parse(textWhenFree(recordFile())).applied);
  } catch {
    return []; // none yet
  }
}

function recordMigration(key: string): void {
  try {
    safeWriteFile(recordFile(), JSON.stringify({ applied: [...appliedMigrations(), key] }, null, 2));
  } catch {
    // The next start finds the setting made, and tries to record it again.
  }
}
