/** From the request to a server that is proved ready, against the same server started by hand. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startEngine } from '../../peers/engine/chat.ts';
import { createDashboards } from '../../src/main/dashboard/index.ts';
import { buildEnginePayload, installEngine } from '../engine-payload.ts';
import type { Measured } from './history.ts';

const RUNS = 7;
const PROFILES = Array.from({ length: 8 }, (_, n) => `profile-${n}`);

export async function measureDashboard(): Promise<Measured[]> {
  const home = mkdtempSync(join(tmpdir(), 'quorvel-bench-'));
  const resources = join(home, 'resources');
  process.env.OSTREL_HOME = process.env.QUORVEL_INSTALL_HOME = home;
  for (const profile of PROFILES) mkdirSync(join(home, 'profiles', profile), { recursive: true });
  try {
    await Promise.all([installEngine(home), buildEnginePayload(resources)]);
    const measured: Measured[] = [];
    for (const profiles of [PROFILES.slice(0, 1), PROFILES]) {
      const times: [number, number][] = [];
      // By turns, so that whatever else the machine does falls on both.
      for (let run = 0; run < RUNS; run++) times.push([await ours(resources, profiles), await byHand(home, profiles)]);
      const what = profiles.length === 1 ? 'a dashboard ready' : `${profiles.length} dashboards ready`;
      measured.push({ what, ours: middle(times.map(([it]) => it)), bare: middle(times.map(([, it]) => it)) });
    }
    return measured;
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
}

async function ours(resources: string, profiles: string[]): Promise<number> {
  const dashboards = createDashboards({ resources });
  const start = performance.now();
  const started = await Promise.all(profiles.map((profile) => dashboards.startDashboard(profile)));
  const time = performance.now() - start;
  await dashboards.stopAllDashboards();
  const failed = started.find(({ running }) => !running);
  if (failed) throw new Error(failed.error);
  return time;
}

async function byHand(home: string, profiles: string[]): Promise<number> {
  const start = performance.now();
  const engines = await Promise.all(profiles.map((profile) => startEngine(home, { OSTREL_PROFILE: profile })));
  const time = performance.now() - start;
  await Promise.all(engines.map((engine) => engine.stop()));
  return time;
}

const middle = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? Number.NaN;

if (import.meta.main) {
  for (const { what, ours, bare } of await measureDashboard()) {
    console.log(`${what}: ${ours.toFixed(1)} ms, bare ${bare.toFixed(1)} ms: ${(ours / bare).toFixed(2)} times`);
  }
}
