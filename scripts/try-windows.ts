/**
 * The life of the Windows package on Wine: installed, started from the menu, asked, removed; then those tests of the
 * whole application that fit. Takes root and debootstrap; where it can't be held, it says SKIPPED.
 *
 *     node scripts/try-windows.ts [--update] [--keep FOLDER] [tests/X.test.ts …]
 *
 *     --update         in place of those tests: an installer that is started by hand, and updates of the online edition,
 *                      also such as are held up or cut short; then a start, a sign-in and settings that are
 *                      saved while each of their files is held
 *     --keep FOLDER    leaves the machine there, for the next trial to start from
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import type { Page } from 'playwright-core';
import type { WindowsForTests } from '../tests/on-windows.ts';
import { buildApplication, root } from './build.ts';
import { readRelease } from './engine-release.ts';
import { step } from './package/trial/person.ts';
import { createMaker } from './package/trial/releases.ts';
import { checkMachine, interruption, NoTrial } from './package/trial/system.ts';
import { nativePackages, nodeForWindows } from './windows/from-npm.ts';
import { makeInstaller } from './windows/installer.ts';
import { bootWindows, type Windows } from './windows/machine.ts';
import { tryInstaller } from './windows/trial.ts';
import { tryUpdates } from './windows/updates.ts';
import type { User } from './windows/user.ts';

/** Beside these `gateways` passes too, and `profiles` mostly. */
const FITTING = ['start', 'chat', 'engine-servers', 'accounts', 'window'];

const { values, positionals } = parseArgs({
  options: { update: { type: 'boolean' }, keep: { type: 'string' } },
  allowPositionals: true,
});
const work = mkdtempSync(join(tmpdir(), 'quorvel-windows-'));
let booted: Windows | undefined;

async function tryWindows(): Promise<void> {
  checkMachine();
  step('make a Windows');
  const folder = values.keep ? resolve(values.keep) : join(work, 'machine');
  const windows = await bootWindows(folder, [work, root], values.update);
  booted = windows;
  if (positionals.length === 0) await tryInstaller(windows, work, values.update ? updates : undefined);
  step('the tests of the whole application');
  const fitting = values.update ? ['held-files'] : FITTING;
  const tests = positionals.length > 0 ? positionals : fitting.map((name) => `tests/${name}.test.ts`);
  for (const distribution of ['offline', 'online'] as const) await buildApplication(distribution);
  await runTests(windows, tests);
  step('all is well');
}

async function updates(user: User, page: Page): Promise<void> {
  const quickly = (application: string, folder: string, code?: string) =>
    makeInstaller(application, folder, { code, quick: true });
  await tryUpdates(user, page, await createMaker(work, readRelease(join(work, 'engine-3.0.0')), quickly));
}

async function runTests(windows: Windows, tests: string[]): Promise<void> {
  const [users, modules] = [join(work, 'users'), join(work, 'modules')];
  mkdirSync(users);
  for (const [path, folder] of nativePackages())
    cpSync(folder, join(modules, path.replace('node_modules/', '')), { recursive: true });
  const there: WindowsForTests = { program: windows.program, enter: windows.enter(), node: nodeForWindows() };
  const words = [
    join(root, 'node_modules/vitest/vitest.mjs'),
    'run',
    '--project=app',
    '--maxWorkers=4',
    '--retry=2',
    ...tests,
  ];
  const env = { ...process.env, TMPDIR: users, NODE_PATH: modules, QUORVEL_TEST_WINDOWS: JSON.stringify(there) };
  const [code] = await once(spawn(process.execPath, words, { cwd: root, env, stdio: 'inherit' }), 'exit');
  if (code !== 0) throw new Error('Tests failed on Windows.');
}

try {
  await Promise.race([tryWindows(), interruption(40)]);
} catch (error) {
  if (error instanceof NoTrial) console.warn(`SKIPPED: the trial of the Windows package, since ${error.message}`);
  else {
    console.error(error);
    process.exitCode = 1;
  }
}
await booted?.shutDown();
process.once('exit', () => rmSync(work, { recursive: true, force: true, maxRetries: 5 }));
process.exit();
