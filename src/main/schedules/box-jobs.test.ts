/*
 * Installs an engine into a temporary home, stores a job with a box's address, and checks that
 * `releaseBoxJobs` removes the address although it is called during an engine update.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { installEngine } from '../../../scripts/engine-payload.ts';
import { markBackendUpdateInFlight } from '../engine-state/index.ts';
import { releaseBoxJobs } from './box-jobs.ts';

test('a job on a box’s model loses its address also when the engine is being replaced at that moment', async () => {
  const home = mkdtempSync(join(tmpdir(), 'quorvel-jobs-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  await installEngine(home);
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  const file = join(home, 'cron/jobs.json');
  mkdirSync(join(home, 'cron'), { recursive: true });
  const route = { provider: 'quorvel-box-chat', model: 'm', base_url: 'http://10.0.0.9:18500/v1' };
  writeFileSync(file, JSON.stringify({ jobs: [{ id: 'a1', schedule: '0 9 * * *', prompt: 'Go', ...route }] }));

  // Set before the call, so that the release meets the update at its very start.
  markBackendUpdateInFlight(true);
  const released = releaseBoxJobs();
  // Gives a release that doesn't wait 300 ms to run past the flag; it would skip the job and leave
  // the address in the file.
  await Promise.race([released, wait(300)]);
  markBackendUpdateInFlight(false);
  await released;
  expect(readFileSync(file, 'utf8')).not.toContain('10.0.0.9');
});
