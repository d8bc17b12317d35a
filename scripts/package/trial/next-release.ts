/** The maker's next release replaces application and engine, and nobody's chats. */
import type { Page } from 'playwright-core';
import { type Person, QUESTION, say, startGateway, until } from './person.ts';

/** The engine says its own name. */
export async function askWho(page: Page, engine: string): Promise<void> {
  await say(page, '!who');
  await page.getByRole('main').getByText(engine).waitFor();
}

/** With the next release installed; its engine calls itself `engine`. Leaves a gateway at work. */
export async function tryNextRelease(person: Pick<Person, 'startFromMenu' | 'quit'>, engine: string): Promise<void> {
  const page = await person.startFromMenu();
  await page.getByRole('navigation').getByText(QUESTION).waitFor();
  // Its stamp comes before the end of the replacement, and until then nothing can be asked.
  const replaced = () => page.evaluate(async () => (await ostrelAPI.getBackendUpdateStatus())?.state === 'done');
  await until('the engine is replaced', replaced);
  await askWho(page, engine);
  await startGateway(page);
  await person.quit(page);
}
