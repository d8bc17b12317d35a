/*
 * Holds the state of one process from launch to end: its instance, its start, whether a signal
 * came and whether a successor is wanted. `takeInstance` stores the instance that `end` later
 * releases or waits for, and `start` opens the browser and then the secrets. Quit requests from
 * callers and from signals meet in `createQuit`, which is given `end`. Listeners are only
 * collected here; the platform calls `allWindowsClosed` and `childGone` to set them off.
 */
import { homedir } from 'node:os';
import type { App, LaunchWish, PlatformOptions } from '../types.ts';
import { type Instance, takeInstance } from './instance.ts';
import { createQuit } from './quit.ts';
import { startSuccessor } from './successor.ts';
import { defaultUserData } from './user-data.ts';

interface AppParts {
  /** Starts the browser; the window may still be on its way when this returns. */
  startBrowser(): void;
  closeBrowser(): Promise<void>;
  openSecrets(): Promise<void>;
}

interface AppWithEvents extends App {
  readonly switches: ReadonlyMap<string, string | undefined>;
  /** Somebody has asked for the end, though the clean-up may still hold it back. */
  readonly quitting: boolean;
  allWindowsClosed(): void;
  childGone(child: { type: string; exitCode: number }): void;
}

/** The application's life: one instance, start, quit requests, relaunch, end. */
export function createApp(options: PlatformOptions, parts: AppParts): AppWithEvents {
  const switches = new Map<string, string | undefined>();
  const windowsClosed: (() => void)[] = [];
  const childrenGone: ((child: { type: string; exitCode: number }) => void)[] = [];
  const activated: (() => void)[] = [];
  let instance: Instance | undefined;
  let started: Promise<void> | undefined;
  let ready = false;
  // Set by a signal alone, which tells such an end from one requested within the application.
  let signalled = false;
  // Arguments for the next process; undefined as long as no relaunch is wanted.
  let successor: string[] | undefined;

  async function end(): Promise<void> {
    await parts.closeBrowser();
    // The lock goes only after the browser has closed, so the next instance doesn't meet it on the
    // same user data. A process that wasn't first waits for its message to the holder, which
    // exiting would cut off.
    if (instance?.first) instance.release();
    else await instance?.told;
    exit(Number(process.exitCode ?? 0));
  }

  function exit(code: number): never {
    // Done here and not in `end`, so that a direct call of `exit` starts the successor as well.
    if (successor) startSuccessor(successor, options.packaged ? 'ignore' : 'inherit'); // a checkout's has a terminal
    process.exit(code);
  }

  const quit = createQuit(end);

  async function start(): Promise<void> {
    const ended = () => {
      signalled = true;
      quit.request();
    };
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, ended);
    parts.startBrowser();
    await parts.openSecrets();
    // Stays false when the secrets can't be opened, because the line above throws first.
    ready = true;
  }

  const app: AppWithEvents = {
    version: options.version,
    packaged: options.packaged,
    resources: options.resources,
    executable: process.execPath,
    outlivesWindow: process.platform === 'darwin' && options.packaged,
    userData: defaultUserData('Quorvel', homedir(), process.platform, process.env),
    switches,
    // A getter, since a plain property would keep the false it had when the object was made.
    get ready() {
      return ready;
    },
    addSwitch: (name, value) => void switches.set(name, value),
    takeInstance(onSecondLaunch, wish) {
      const heard = (wanted: LaunchWish) => {
        onSecondLaunch(wanted);
        // The Dock's click goes to the browser, so a further launch is all that we hear of it.
        if (process.platform === 'darwin' && wanted === 'activate') for (const listener of activated) listener();
      };
      instance = takeInstance(app.userData, heard, wish);
      return instance.first;
    },
    // The promise is kept, so a second call joins the first start instead of opening another
    // browser. A start that failed stays failed.
    start: () => (started ??= start()),
    get quitting() {
      return quit.requested;
    },
    onQuit: quit.listen,
    onAllWindowsClosed: (listener) => void windowsClosed.push(listener),
    onActivate: (listener) => void activated.push(listener),
    onChildGone: (listener) => void childrenGone.push(listener),
    // Only notes the wish; the new process is started in `exit`, so the caller still has to quit.
    // The default leaves out the executable's own path.
    relaunch(args = process.argv.slice(1)) {
      successor = args;
    },
    quit: quit.request,
    get signalled() {
      return signalled;
    },
    exit,
    allWindowsClosed() {
      for (const listener of windowsClosed) listener();
    },
    childGone(child) {
      for (const listener of childrenGone) listener(child);
    },
  };
  return app;
}
