/**
 * Builds this checkout and runs it, with data of its own below `.data`: the user's engine is never touched.
 *
 *     npm start [-- --online]      the online build: no engine beside it, a stand-in for the maker's service, and data
 *                                  below `.data/online`
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { cpSync, existsSync, linkSync, realpathSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { withCloud } from '../peers/cloud/checkout.ts';
import { withPracticeModel, writeFirstConfig } from '../peers/model/checkout.ts';
import { OWNER_FILE } from '../src/main/roots/index.ts';
import { buildApplication, dist, mainProcess, root } from './build.ts';
import { serveMirrors } from './engine-mirrors.ts';

/** The application runs under a name of its own: it knows other running instances by their executable. */
export function namedRuntime(folder = dist): string {
  const runtime = realpathSync(process.execPath);
  const named = join(folder, process.platform === 'win32' ? 'quorvel.exe' : 'quorvel');
  const [there, wanted] = [statSync(named, { throwIfNoEntry: false }), statSync(runtime)];
  if (there?.size === wanted.size && there.mtimeMs === wanted.mtimeMs) return named;
  if (there) rmSync(named, { force: true });
  try {
    linkSync(runtime, named);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return named; // made by another start meanwhile
    cpSync(runtime, named, { preserveTimestamps: true }); // another file system
  }
  return named;
}

/**
 * A sign-in makes the data the account's, and the offline build has none: the online one keeps to itself, but for
 * accounts that have already signed in beside the other's data.
 */
function dataFolder(online: boolean): string {
  const data = join(root, '.data');
  return online && !existsSync(join(data, 'home', OWNER_FILE)) ? join(data, 'online') : data;
}

/** Named by the environment, so that already the first module comes out of it. */
export const compileCache = join(root, 'node_modules/.cache/compiled');

/** Passes on what the terminal or a process manager asks of us, and ends as the application does. */
function follow(application: ChildProcess, userData: string): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => application.kill(signal));
  application.on('exit', (code, signal) => {
    if (code === 0 && isEarlierOneOpen(userData))
      console.log('It is the version from before your last change. Close it, and start again for this one.');
    process.exit(code ?? (signal ? 1 : 0));
  });
}

/** The socket is there as long as the application that made it. */
function isEarlierOneOpen(userData: string): boolean {
  const [opened, built] = [join(userData, 'instance.sock'), join(dist, 'built')].map((file) =>
    statSync(file, { throwIfNoEntry: false }),
  );
  return !!opened && !!built && opened.mtimeMs < built.mtimeMs;
}

/**
 * npm hands a signal to its shell, which may die of it without passing it on. `exec` in the script would cure that, but
 * Windows has none.
 */
function endWithParent(): void {
  const parent = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === parent) return;
    clearInterval(watch);
    process.kill(process.pid, 'SIGTERM');
  }, 250).unref();
}

if (import.meta.main) {
  if (process.env.npm_lifecycle_event === 'start') endWithParent();
  const words = process.argv.slice(2);
  const online = words.includes('--online');
  const application = await buildApplication(online ? 'online' : 'offline');
  if (online) (await serveMirrors(join(application, 'resources'))).unref();
  const data = dataFolder(online);
  const cloud = online ? withCloud(join(data, 'cloud')) : undefined;
  const env = {
    ...process.env,
    ...cloud?.env,
    QUORVEL_APPLICATION: application,
    NODE_COMPILE_CACHE: compileCache,
    OSTREL_HOME: process.env.OSTREL_HOME || join(data, 'home'),
    OSTREL_DESKTOP_USER_DATA_DIR: process.env.OSTREL_DESKTOP_USER_DATA_DIR || join(data, 'user'),
  };
  if (!words.includes('--version') && !words.includes('--no-practice-model')) await writeFirstConfig(env.OSTREL_HOME);
  const rest = words.filter((word) => word !== '--online' && word !== '--no-practice-model');
  const withOffers = ['--import', pathToFileURL(join(import.meta.dirname, 'within-application.ts')).href];
  const command = [...withPracticeModel, ...withOffers, ...(cloud?.words ?? []), ...mainProcess, ...rest];
  follow(spawn(namedRuntime(), command, { env, stdio: 'inherit' }), env.OSTREL_DESKTOP_USER_DATA_DIR);
}
