/** The ordinary user of the clean Debian, at a screen of their own, with a model to talk to. */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { writeFirstConfig } from '../../../peers/model/checkout.ts';
import { practiceModel } from '../../../peers/model/server.ts';
import { loadLocale, lookUp } from '../../../src/shared/i18n/index.ts';
import { connect, freePort } from '../../../tests/application.ts';
import type { System } from './system.ts';

/** What a desktop brings, and a minimal Debian lacks. */
export const DESKTOP_PACKAGES = ['chromium-sandbox', 'xvfb', 'libglib2.0-bin'];
export const DATA = '/home/person/.quorvel';
export const USER_DATA = '/home/person/.config/Quorvel';
export const QUESTION = 'Read the file, please';
export const ANSWER = 'The file has two lines';

/** Enough for the engine's installation on a busy machine. */
const PATIENCE_MS = 120_000;

await loadLocale('zh-CN');
/** The application starts in Chinese. */
export const text = (key: string) => lookUp(key, 'zh-CN') ?? key;
export const button = (page: Page, key: string) => page.getByRole('button', { name: text(key), exact: true });

export const step = (what: string) => console.log(`${Math.round(process.uptime())} s: ${what}`);

export async function until(what: string, holds: () => boolean | Promise<boolean>): Promise<void> {
  for (const end = Date.now() + PATIENCE_MS; !(await holds()); await wait(200))
    if (Date.now() > end) throw new Error(`Waited in vain until ${what}.`);
}

export async function say(page: Page, prompt: string): Promise<void> {
  const field = page.getByRole('textbox');
  await field.fill(prompt);
  // It stays in the field while the engine is being replaced.
  await until('the prompt is sent', async () => {
    await field.press('Enter');
    await wait(500);
    return (await field.inputValue()) === '';
  });
}

/** The window of the application that answers on that port, now or soon. */
export async function findWindow(port: number): Promise<Page> {
  const page = await connect(port);
  for (const waiter of [page, page.context()]) waiter.setDefaultTimeout(PATIENCE_MS);
  return page;
}

/** How somebody leaves the application that answers on that port, and meets the one that takes over from it. */
export function goingFrom(port: number, isOpen: () => Promise<boolean>) {
  return {
    /** The window of the process that takes over from the one that shows `page`. */
    async restarted(page: Page): Promise<Page> {
      await until('the window has closed', () => !page.context().browser()?.isConnected());
      return findWindow(port);
    },
    async quit(page: Page): Promise<void> {
      void page.evaluate(() => ostrelAPI.quitApp()).catch(() => {}); // the page may go before its answer comes
      await until('Quorvel has ended', async () => !(await isOpen()));
    },
  };
}

/** It goes on after Quorvel has ended. */
export async function startGateway(page: Page): Promise<void> {
  await page.evaluate(() => ostrelAPI.startGateway());
  await until('the gateway runs', () => page.evaluate(() => ostrelAPI.gatewayStatus()));
}

export const gatewayRuns = async (system: System) => (await system.asRoot("pgrep -f ' [g]ateway$' || true")) !== '';

export type Person = Awaited<ReturnType<typeof logIn>>;

export async function logIn(system: System) {
  await once(practiceModel.listen(0, '127.0.0.1'), 'listening');
  await writeFirstConfig(system.path(DATA), (practiceModel.address() as AddressInfo).port);
  await system.asRoot('chown -R person: /home/person');
  const display = await system.startScreen();
  const [port, apiPort] = [await freePort(), await freePort()];
  const session = `DISPLAY=${display} ENABLE_CDP=1 CDP_PORT=${port} OSTREL_DESKTOP_DEFAULT_API_PORT=${apiPort}`;
  const run = (command: string) => system.asRoot(`runuser -u person -- env ${session} ${command}`);
  const runs = async () => (await system.asRoot("pgrep -f '^/usr/lib/quorvel/quorvel' || true")) !== '';

  return {
    run,
    async startFromMenu(): Promise<Page> {
      await run('gio launch /usr/share/applications/quorvel.desktop >>/tmp/session.log 2>&1');
      return findWindow(port);
    },
    ...goingFrom(port, runs),
  };
}
