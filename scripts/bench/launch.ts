/** The application's start and its memory, against a blank window of the same browser that is started the same way. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../../src/platform/browser/find.ts';
import { browserFlags } from '../../src/platform/browser/flags.ts';
import { connect, createUser, freePort } from '../../tests/application.ts';
import { buildApplication } from '../build.ts';
import { installEngine } from '../engine-payload.ts';
import { compileCache, namedRuntime } from '../start.ts';
import { type Measured, middle, report } from './measured.ts';
import { screen } from './screen.ts';

const RUNS = 7;
/** By then our first screen has given way to the conversations. */
const SETTLED_MS = 6000;
/** So long our first screen stands, whatever the machine does. */
const SPLASH_MS = 3000;
const COMPOSER_RUNS = 3;

interface Start {
  /** By the clock of the page, which has another origin than ours. */
  at: number;
  process: ChildProcess;
  port: number;
}

interface Figures {
  painted: number;
  /** Not a number where this user may not read it. */
  megabytes: number;
}

async function measureLaunch(): Promise<Measured[]> {
  const [user] = await Promise.all([createUser(), buildApplication('offline')]);
  const blankProfile = mkdtempSync(join(tmpdir(), 'quorvel-bench-'));
  try {
    await installEngine(user.home);
    const startOurs = async (): Promise<Start> => {
      const port = await freePort();
      return { at: now(), process: user.launch([], { ...screen.env, CDP_PORT: String(port) }).process, port };
    };
    const figures: [Figures, Figures][] = [];
    // By turns, so that whatever else the machine does falls on both. The first two starts fill folders and caches.
    for (let run = -2; run < RUNS; run++) {
      const both: [Figures, Figures] = [await measure(startOurs), await measure(() => startBlank(blankProfile))];
      if (run >= 0) figures.push(both);
    }
    const composer: number[] = [];
    for (let run = 0; run < COMPOSER_RUNS; run++) composer.push(await measureComposer(startOurs));
    const both = (figure: keyof Figures) => ({
      ours: middle(figures.map(([it]) => it[figure])),
      floor: middle(figures.map(([, it]) => it[figure])),
    });
    const painted = both('painted');
    const megabytes = both('megabytes');
    return [
      { what: 'launch to first paint (a blank window)', ...painted, aim: { times: 1.3 } },
      {
        what: 'launch to typing (a blank window, and the splash)',
        ours: middle(composer),
        floor: painted.floor + SPLASH_MS,
      },
      {
        what: 'memory of all processes (a blank window)',
        ...megabytes,
        unit: 'MB',
        aim: { times: 1.35 },
        ...(Number.isNaN(megabytes.ours + megabytes.floor) && { missing: 'for root only' }),
      },
    ];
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
    headless: screen.headless,
    switches: new Map([['remote-debugging-port', String(port)]]),
    platform: process.platform,
    root: process.getuid?.() === 0,
  });
  const words = [join(import.meta.dirname, 'blank-window.ts'), findBrowser() ?? '', ...flags];
  const env = { ...process.env, NODE_COMPILE_CACHE: compileCache };
  return { at: now(), process: spawn(namedRuntime(), words, { env, stdio: 'ignore' }), port };
}

async function measure(start: () => Promise<Start>): Promise<Figures> {
  const { at, process, port } = await start();
  const ended = once(process, 'exit');
  await wait(SETTLED_MS); // nobody looks on while it starts: that would cost time and memory
  const megabytes = memoryOf(process.pid ?? 0) / 1024;
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const paint = await browser
    .contexts()[0]
    ?.pages()[0]
    ?.evaluate(
      () => performance.timeOrigin + (performance.getEntriesByName('first-paint')[0]?.startTime ?? Number.NaN),
    );
  await close(browser);
  await ended;
  return { painted: (paint ?? Number.NaN) - at, megabytes };
}

/** Until the text field can be seen and has the focus. A start of its own, since somebody looks on. */
async function measureComposer(start: () => Promise<Start>): Promise<number> {
  const { at, process, port } = await start();
  const ended = once(process, 'exit');
  const page = await connect(port);
  const ready = await page.evaluate(async () => {
    for (;;) {
      const field = document.activeElement;
      const { x, y, width, height } = field?.getBoundingClientRect() ?? new DOMRect();
      const isSeen = document.elementFromPoint(x + width / 2, y + height / 2) === field;
      if (field instanceof HTMLTextAreaElement && isSeen) return performance.timeOrigin + performance.now();
      await new Promise(requestAnimationFrame);
    }
  });
  const browser = page.context().browser();
  if (browser) await close(browser);
  await ended;
  return ready - at;
}

async function close(browser: Browser): Promise<void> {
  const session = await browser.newBrowserCDPSession();
  await session.send('Browser.close').catch(() => {}); // it goes before it answers
}

const now = (): number => performance.timeOrigin + performance.now();

/** Kilobytes of a process and of all that it started; what several share counts by share. */
function memoryOf(pid: number): number {
  try {
    const own = Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1]);
    const children = readdirSync(`/proc/${pid}/task`).flatMap((thread) =>
      readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8').split(' ').filter(Boolean),
    );
    return children.reduce((sum, child) => sum + memoryOf(Number(child)), own);
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? '';
    // A short-lived child has ended since its parent named it.
    if (['ENOENT', 'ESRCH'].includes(code)) return 0;
    // The browser closes its sandboxed processes to all but root.
    if (['EACCES', 'EPERM'].includes(code)) return Number.NaN;
    throw error;
  }
}

report(await measureLaunch());
