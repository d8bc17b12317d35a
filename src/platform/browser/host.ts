import { setTimeout as wait } from 'node:timers/promises';
import { BINDING } from '../wire/messages.ts';
import { ALWAYS_DARK } from './flags.ts';
import { handToUsersBrowser } from './hand-over.ts';
import { type Browser, launchBrowser } from './launch.ts';
import { ORIGIN, type Origin, serveOrigin } from './origin.ts';
import { type PageTarget, pageTarget } from './page-target.ts';

/** A running browser with the one window that the application shows. */
export interface Host {
  readonly browser: Browser;
  readonly page: PageTarget;
  readonly origin: Origin;
  /** Its page can't see whether the computer is light. */
  readonly alwaysDark: boolean;
  /** The page may be sent elsewhere now. Fails with `BrowserTooOld`. */
  readonly armed: Promise<void>;
  /**
   * The next window that is opened belongs to the layer itself; every other one is closed at once. `opening` settles when
   * the page has opened it, however busy that was. Fails when none comes after that.
   */
  expectWindow(opening: Promise<unknown>): Promise<PageTarget>;
  /** The dialog that stands over the window now, and must stay on top of it. */
  cover?: PageTarget;
  /** Brings the system's chooser back to the front, while one is open. */
  raiseChooser?: (() => void) | undefined;
}

interface HostOptions {
  program: string;
  flags: string[];
  /** For the page that the window begins with. */
  firstScript: string;
  interfaceFolder: string;
  onErrorOutput(text: string): void;
  /** The page, or something in it, wanted to go to that address or to open it in a new window. */
  onOutside(address: string): void;
}

const PERMISSIONS = [
  { name: 'loopback-network' },
  { name: 'microphone' },
  { name: 'notifications' },
  { name: 'clipboard-write' }, // With `allowWithoutSanitization` it would let every script read, too.
];

const OPENS_WITHIN_MS = 5000;
/** A page is attached as soon as it is listed, unless a policy keeps it to itself. */
const ATTACHED_WITHIN_MS = 2000;
/** A virus scanner may look at the browser's files first. */
const STARTS_WITHIN_MS = 60_000;

/** The browser went before its window stood; code null after a signal. */
export class BrowserEnded extends Error {
  readonly code: number | null;
  /** It had not said a word, so there was nothing that the user could have closed. */
  readonly silent: boolean;
  constructor(code: number | null, silent: boolean) {
    super(`The browser ended with ${code} before its window stood`);
    this.code = code;
    this.silent = silent;
  }
}

export class BrowserTooOld extends Error {}

/** A company's policy, `RemoteDebuggingAllowed` or `DeveloperToolsAvailability`, keeps every program from its pages. */
export class BrowserForbidden extends Error {}

/** Resolves once the first window stands; fails with `BrowserEnded` or `BrowserForbidden`. */
export async function startHost(options: HostOptions): Promise<Host> {
  let said: string | undefined = '';
  const browser = launchBrowser(options.program, options.flags, (text) => {
    options.onErrorOutput(text);
    if (said === undefined) return; // later a page's own words stand there, too
    said += text;
    if (/remote debugging is disallowed by the system admin/i.test(said)) giveUp(new BrowserForbidden());
  });
  const first = Promise.withResolvers<PageTarget>();
  let refusal: Error | undefined;
  /** It would show an empty window for ever. */
  function giveUp(why: Error): void {
    refusal ??= why;
    browser.kill();
  }
  const timer = setTimeout(giveUp, STARTS_WITHIN_MS, new Error('The browser runs, but says nothing'));
  let silent = true;
  void browser.ended.then((code) => first.reject(refusal ?? new BrowserEnded(code, silent)));
  let expected: PromiseWithResolvers<PageTarget> | undefined;
  let main: string | undefined;
  const windows = new Set<string>();
  const fromElsewhere = new Set<string>();

  const origin = serveOrigin(browser, {
    folder: options.interfaceFolder,
    allowsDocument(frame, address) {
      if (frame === main) options.onOutside(address); // a further window's address was told when it opened
      return !windows.has(frame);
    },
  });

  async function askForPage(targetId: string): Promise<void> {
    await wait(ATTACHED_WITHIN_MS, undefined, { ref: false });
    if (main) return;
    await browser.send('Target.attachToTarget', { targetId, flatten: true }).catch((error) => {
      if (/not allowed/i.test(String(error))) giveUp(new BrowserForbidden());
    });
  }

  browser.on(({ method, params }) => {
    silent = false;
    if (method === 'Target.targetCreated' && !main && params.targetInfo.type === 'page')
      void askForPage(params.targetInfo.targetId);
    if (method === 'Page.windowOpen' && !expected) options.onOutside(params.url);
    if (method === 'Target.targetCreated' && main && isFromElsewhere(params.targetInfo)) {
      fromElsewhere.add(params.targetInfo.targetId);
      handToUsersBrowser(options.program, params.targetInfo.url);
    }
    if (method !== 'Target.attachedToTarget') return;
    const { targetId } = params.targetInfo;
    if (targetId === main) return; // asked for as it came
    windows.add(targetId);
    const target = pageTarget(browser, params.sessionId, targetId);
    if (!main) {
      main = targetId;
      first.resolve(target);
    } else if (expected && !fromElsewhere.has(targetId)) {
      expected.resolve(target);
      expected = undefined;
    } else {
      // Closed first, then resumed: otherwise whoever opened it hangs.
      browser.tell('Target.closeTarget', { targetId });
      target.tell('Runtime.runIfWaitingForDebugger');
    }
  });
  browser.send('Target.setDiscoverTargets', { discover: true }).then(
    () => {
      silent = false;
    },
    () => {}, // it has ended, and says so itself
  );
  browser.tell('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  });

  const page = await first.promise.finally(() => clearTimeout(timer));
  said = undefined;
  for (const permission of PERMISSIONS) {
    browser.tell('Browser.setPermission', { origin: ORIGIN, permission, setting: 'granted' });
  }
  // A paused page answers only once it is resumed, so all is sent before anything is awaited.
  const answers = Promise.all([
    page.prepare('Runtime.evaluate', { expression: '"fromBase64" in Uint8Array' }),
    page.prepare('Page.enable'),
    page.prepare('Page.addScriptToEvaluateOnNewDocument', { source: options.firstScript }),
    page.prepare('Page.setLifecycleEventsEnabled', { enabled: true }),
    page.prepare('Runtime.enable'),
    page.prepare('Log.enable'),
    page.prepare('Runtime.addBinding', { name: BINDING }),
    page.prepare('Runtime.runIfWaitingForDebugger'),
  ]);
  const armed = answers.then(([modern]) => {
    if (modern.result.value !== true) throw new BrowserTooOld();
  });
  return {
    browser,
    page,
    origin,
    alwaysDark: options.flags.includes(ALWAYS_DARK),
    armed,
    expectWindow(opening) {
      const awaited = Promise.withResolvers<PageTarget>();
      expected = awaited;
      const giveUp = () => {
        if (expected === awaited) expected = undefined;
        awaited.reject(new Error('The browser opened no window'));
      };
      void opening.then(() => wait(OPENS_WITHIN_MS, undefined, { ref: false })).then(giveUp, giveUp);
      void browser.ended.then(giveUp);
      return awaited.promise;
    },
  };
}

/** A window that a page opens has an opener, and no address yet. */
function isFromElsewhere({ type, openerId, url }: { type: string; openerId?: string; url: string }): boolean {
  return type === 'page' && !openerId && url !== '';
}
