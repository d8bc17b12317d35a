/** From the request to a server that is proved ready, against the same server started by hand. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startEngine } from '../../peers/engine/chat.ts';
import { createDashboards } from '../../src/main/dashboard/index.ts';
import { installEngine, listStartUpFiles } from '../engine-payload.ts';
import { byTurns, type Measured, milliseconds, report } from './measured.ts';

const RUNS = 7;
const PROFILES = Array.from({ length: 8 }, (_, n) => `profile-${n}`);

async function measureDashboard(): Promise<Measured[]> {
  const home = mkdtempSync(join(tmpdir(), 'quorvel-bench-'));
  const resources = join(home, 'resources');
  process.env.OSTREL_HOME = process.env.QUORVEL_INSTALL_HOME = home;
  for (const profile of PROFILES) mkdirSync(join(home, 'profiles', profile), { recursive: true });
  try {
    await Promise.all([installEngine(home), listStartUpFiles(resources)]);
    const measured: Measured[] = [];
    for (const profiles of [PROFILES.slice(0, 1), PROFILES]) {
      const what = profiles.length === 1 ? 'a dashboard ready' : `${profiles.length} dashboards ready`;
      const figures = await byTurns(
        RUNS,
        () => ours(resources, profiles),
        () => byHand(home, profiles),
      );
      measured.push({ what: `${what} (the same server by hand)`, ...figures });
    }
    return measured;
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
}

async function ours(resources: string, profiles: string[]): Promise<number> {
  const dashboards = createDashboards({ resources });
  const time = await milliseconds(async () => {
    const started = await Promise.all(profiles.map((profile) => dashboards.startDashboard(profile)));
    const failed = started.find(({ running }) => !running);
    if (failed) throw new Error(failed.error);
  });
  await dashboards.stopAllDashboards();
  return time;
}

async function byHand(home: string, profiles: string[]): Promise<number> {
  const start = performance.now();
  const engines = await Promise.all(profiles.map((profile) => startEngine(home, { OSTREL_PROFILE: profile })));
  const time = performance.now() - start;
  await Promise.all(engines.map((engine) => engine.stop()));
  return time;
}

report(await measureDashboard());
