/** The maker's next release replaces application and engine, and nobody's chats. */
import { copyFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { type Person, QUESTION, say, step, until } from './person.ts';
import type { System } from './system.ts';

/** The engine says its own name. */
export async function askWho(page: Page, engine: string): Promise<void> {
  await say(page, '!who');
  await page.getByRole('main').getByText(engine).waitFor();
}

export async function tryNextRelease(system: System, person: Person, next: string, engine: string): Promise<void> {
  step('the next release');
  copyFileSync(next, system.path('/tmp/next.deb'));
  await system.asRoot('apt-get install -y -q /tmp/next.deb');
  const page = await person.startFromMenu();
  await page.getByRole('navigation').getByText(QUESTION).waitFor();
  // Its stamp comes before the end of the replacement, and until then nothing can be asked.
  const replaced = () => page.evaluate(async () => (await ostrelAPI.getBackendUpdateStatus())?.state === 'done');
  await until('the engine is replaced', replaced);
  await askWho(page, engine);
  await person.quit(page);
}
