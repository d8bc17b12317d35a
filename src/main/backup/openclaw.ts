/** Brings in what the user has of another agent program. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { InstallProgress, MaintenanceOutcome } from '../../bridge/channels/install.ts';
import { profileArgs, runEngineCommand } from '../engine-files/index.ts';
import { maskSecrets } from '../log/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { failed, LONG, refusal } from './outcome.ts';

const OPENCLAW_DIR_NAMES = ['.openclaw', '.clawdbot', '.moldbot'];

export function checkOpenClawExists(): { found: boolean; path: string | null } {
  const path = OPENCLAW_DIR_NAMES.map((name) => join(homedir(), name)).find((folder) => existsSync(folder));
  return { found: path !== undefined, path: path ?? null };
}

/** Takes over what the active profile lacks; `tell` hears what was taken and what was left. */
export async function runClawMigrate(tell: (progress: InstallProgress) => void): Promise<MaintenanceOutcome> {
  const refused = refusal();
  if (refused) return refused;
  const { path } = checkOpenClawExists();
  if (!path) return failed('nothing-to-migrate');
  const { ok, output, error } = await runEngineCommand([...profileArgs(profileOrActive()), 'migrate', path], LONG);
  const log = maskSecrets(output);
  tell({ step: 1, totalSteps: 1, title: 'migration', detail: log.trim().split('\n').at(-1) ?? '', log });
  return ok ? { success: true } : failed('command-failed', error);
}
