/** The application's start and its memory, against a blank window of the same browser that is started the same way. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { findBrowser } from '../../src/platform/browser/find.ts';
import { browserFlags } from '../../src/platform/browser/flags.ts';
import { createUser, freePort } from '../../tests/application.ts';
import { buildApplication } from '../build.ts';
import { compileCache, namedRuntime } from '../start.ts';
import type { Measured } from './history.ts';

const RUNS = 7;
const SETTLED_MS = 5000;
const headless = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;

interface Start {
  process: ChildProcess;
  port: number;
}
interface Figures {
  painted: number;
  megabytes: number;
}

export async function measureLaunch(): Promise<Measured[]> {
  const [user] = await Promise.all([createUser(), buildApplication('offline')]);
  const blankProfile = mkdtempSync(join(tmpdir(), 'quorvel-bench-'));
  try {
    const figures: [Figures, Figures][] = [];
    const startOurs = async (): Promise<Start> => {
      const port = await freePort();
      const more = { CDP_PORT: String(port), QUORVEL_HEADLESS: headless ? '1' : '' };
      return { process: user.launch([], more).process, port };
    };
    // By turns, so that whatever else the machine does falls on both. The first start of each makes its folders.
    for (let run = 0; run <= RUNS; run++)
      figures.push([await measure(startOurs), await measure(() => startBlank(blankProfile))]);
    figures.shift();
    const row = (what: string, figure: keyof Figures) => ({
      what,
      ours: middle(figures.map(([it]) => it[figure])),
      bare: middle(figures.map(([, it]) => it[figure])),
    });
    return [row('first paint after the launch', 'painted'), row('memory', 'megabytes')];
  } finally {
    await user.remove();
    rmSync(blankProfile, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

async function startBlank(profile: string): Promise<Start> {
  const port = await freePort();
  const flags = browserFlags({
    profile,
    firstPage: 'data:text/html,<title>Blank</title>Blank',
    headless,
    switches: new Map([['remote-debugging-port', String(port)]]),
    platform: process.platform,
    root: process.getuid?.() === 0,
  });
  const program = join(import.meta.dirname, 'blank-window.ts');
  const words = [program, findBrowser() ?? '', ...flags];
  const env = { ...process.env, NODE_COMPILE_CACHE: compileCache };
  return { process: spawn(namedRuntime(), words, { env, stdio: 'ignore' }), port };
}

async function measure(start: () => Promise<Start>): Promise<Figures> {
  const launched = performance.timeOrigin + performance.now();
  const { process, port } = await start();
  const ended = once(process, 'exit');
  await wait(SETTLED_MS); // nobody looks on while it starts: that would cost time and memory
  const megabytes = memoryOf(process.pid ?? 0) / 1024;
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = browser.contexts()[0]?.pages()[0];
  const painted = await page?.evaluate(
    () => performance.timeOrigin + (performance.getEntriesByName('first-paint')[0]?.startTime ?? Number.NaN),
  );
  const session = await browser.newBrowserCDPSession();
  await session.send('Browser.close').catch(() => {}); // it goes before it answers
  await ended;
  return { painted: (painted ?? Number.NaN) - launched, megabytes };
}

/** Kilobytes of a process and all that it started; what several share counts by share. */
function memoryOf(pid: number): number {
  const rollup = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
  const own = Number(/^Pss:\s+(\d+)/m.exec(rollup)?.[1]);
  const children = readdirSync(`/proc/${pid}/task`).flatMap((thread) =>
    readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8').trim().split(' ').filter(Boolean),
  );
  return children.reduce((sum, child) => sum + memoryOf(Number(child)), own);
}

const middle = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

if (import.meta.main) console.table(await measureLaunch());
