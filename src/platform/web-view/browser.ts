import { mkdir, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { findBrowser } from '../browser/find.ts';
import { webViewFlags } from '../browser/flags.ts';
import { handToUsersBrowser } from '../browser/hand-over.ts';
import { launchBrowser } from '../browser/launch.ts';
import { NoBrowser, profileFolder } from '../browser/main-browser.ts';
import { type PageTarget, pageTarget } from '../browser/page-target.ts';
import { leftoverBrowser, leftoverEnded } from '../browser/profile.ts';

interface ViewBrowserOptions {
  userData: string;
  switches: ReadonlyMap<string, string | undefined>;
  scale: number;
  /** What the last browser of this run left. */
  cookies: object[];
  /** Asked before each document is fetched, also after a redirect, whichever frame wants it. */
  allowsDocument(address: string, frame: string): boolean;
}

interface TargetInfo {
  targetId: string;
  url: string;
  browserContextId: string;
}

export type ViewBrowser = Awaited<ReturnType<typeof startViewBrowser>>;

const COOKIES_WITHIN_MS = 1000;
/** The browser hands these to another program without a question, and a redirect to them is never fetched. */
const PREFERENCES = { policy: { url_blocklist: ['mailto:*', 'news:*', 'snews:*'] } };

/** The browser behind all web views. It has no window, writes nothing of its pages to disk, and ends when our pipe closes. */
export async function startViewBrowser({ userData, switches, scale, cookies, allowsDocument }: ViewBrowserOptions) {
  const program = findBrowser();
  if (!program) throw new NoBrowser();
  const profile = `${profileFolder(program, userData, homedir())}-web-view`;
  const leftover = leftoverBrowser(profile);
  if (leftover) await leftoverEnded(leftover, profile);
  await rm(profile, { recursive: true, force: true, maxRetries: 3 });
  await mkdir(join(profile, 'Default'), { recursive: true, mode: 0o700 });
  await writeFile(join(profile, 'Default', 'Preferences'), JSON.stringify(PREFERENCES));
  const flags = webViewFlags({ profile, switches, scale, platform: process.platform, root: process.getuid?.() === 0 });
  const browser = launchBrowser(program, flags, () => {});

  /** A page may show up before its maker has learned its id. */
  const making = new Set<Promise<unknown>>();
  const own = new Map<string, (page: PageTarget) => void>();
  /** Of all our pages, and of what these open. */
  let context = '';

  const onAttached = async (sessionId: string, { targetId, url, browserContextId }: TargetInfo): Promise<void> => {
    const page = pageTarget(browser, sessionId, targetId);
    await Promise.allSettled(making);
    const take = own.get(targetId);
    own.delete(targetId);
    if (take) return take(page);
    if (browserContextId !== context) handToUsersBrowser(program, url);
    // Closed first, then resumed: otherwise whoever opened it hangs.
    browser.tell('Target.closeTarget', { targetId });
    page.tell('Runtime.runIfWaitingForDebugger');
  };

  browser.on(({ method, params, sessionId }) => {
    if (sessionId) return;
    const { requestId } = params;
    if (method === 'Target.attachedToTarget') void onAttached(params.sessionId, params.targetInfo);
    else if (method === 'Fetch.authRequired') {
      browser.tell('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response: 'CancelAuth' } });
    } else if (method === 'Fetch.requestPaused') {
      if (allowsDocument(params.request.url, params.frameId)) browser.tell('Fetch.continueRequest', { requestId });
      else browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' }); // The page stays as it is.
    }
  });

  async function arm(): Promise<string> {
    const { browserContextId } = await browser.send('Target.createBrowserContext');
    context = browserContextId;
    await Promise.all([
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId }),
      browser.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true }),
      browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
    ]);
    if (cookies.length > 0) browser.tell('Storage.setCookies', { cookies, browserContextId });
    return browserContextId;
  }
  const browserContextId = await arm().catch(async (error) => {
    await browser.close(); // Without its guard it shows nothing.
    throw error;
  });

  return {
    ended: browser.ended,
    /** A blank page, paused until it is told to run. */
    openPage(): Promise<PageTarget> {
      const { promise, resolve, reject } = Promise.withResolvers<PageTarget>();
      const made = browser
        .send('Target.createTarget', { url: 'about:blank', newWindow: true, browserContextId })
        .then(({ targetId }) => own.set(targetId, resolve), reject);
      making.add(made);
      void made.then(() => making.delete(made));
      void browser.ended.then(() => reject(new Error('The browser is gone')));
      return promise;
    },
    closePage: (page: PageTarget) => browser.tell('Target.closeTarget', { targetId: page.id }),
    /** Answers its cookies, or none when it no longer tells them. */
    async close(): Promise<object[]> {
      const asked = browser.send('Storage.getCookies', { browserContextId }).catch(() => undefined);
      const answer = await Promise.race([asked, wait(COOKIES_WITHIN_MS, undefined, { ref: false })]);
      await browser.close();
      return answer?.cookies ?? [];
    },
  };
}
