/** Chats with engines that can do less than the one that Quorvel brings along, on this computer and by address. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { root } from '../scripts/build.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { createUser } from './application.ts';
import { FAR_KEY, startFarEngine } from './far-engine.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let address: string;
const ends: (() => unknown)[] = [];

beforeAll(async () => {
  user = await createUser();
  await installEngine(user.home);
  const model = spawn(process.execPath, [join(root, 'peers/model/server.ts'), '--port', '0']);
  ends.push(() => model.kill());
  address = String(await once(model.stdout, 'data')).trim();
});
afterAll(async () => {
  for (const end of ends) end();
  await user.remove();
});

async function start(more?: NodeJS.ProcessEnv): Promise<Page> {
  const { page, quit } = await user.start(more);
  onTestFinished(async () => void (await quit()));
  return page;
}

/** Below level 4 only a provider known by its name can be chatted with; its address then stands in the `.env`. */
async function writeSettings(home: string, level: number) {
  const config =
    level < 4
      ? `model: {provider: deepseek, default: practice}\nmodel_catalog: {models: [second]}\n`
      : `model: {provider: custom, default: practice, base_url: "${address}"}
custom_providers: [{name: Second, model: second, base_url: "${address}"}]\n`;
  await mkdir(home, { recursive: true });
  await writeFile(join(home, 'config.yaml'), config);
  await writeFile(join(home, '.env'), `DEEPSEEK_API_KEY=x\nDEEPSEEK_BASE_URL=${address}\n`);
}

/** A tool step, a question, the conversation opened again, and another model in it. */
async function chats(page: Page, name: string) {
  const field = () => page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
  const answers = (text: string | RegExp, count = 1) =>
    expect.poll(() => page.locator('.prose').filter({ visible: true, hasText: text }).count()).toBe(count);
  const say = async (text: string) => {
    await field().fill(text);
    await field().press('Enter');
  };
  const ended = () => page.getByRole('button', { name: '停止', exact: true }).waitFor({ state: 'detached' });
  const openAgain = async () => {
    await ended();
    await page.keyboard.press('Control+w');
    await page.getByRole('tab', { name }).waitFor({ state: 'detached' });
    await page.getByRole('navigation').getByText(name).click();
    // The chat beside it has the same answers.
    await page.locator('.from-user').filter({ visible: true, hasText: name }).waitFor();
    await answers('The file has two lines');
  };

  await say(`${name} !tool`);
  await answers('The file has two lines');
  await say('!clarify');
  await page.getByRole('button', { name: 'Tea', exact: true }).click();
  await answers('So it is Tea.');
  await say('Hello');
  await answers('This is practice, the');
  await openAgain();
  await say('Still there?');
  await answers('This is practice, the', 2);
  // Said into an answer, the next words would be answered by its model.
  await ended();

  await page.locator('.model-trigger').filter({ visible: true }).click();
  await page
    .locator('.model-list .row', { hasText: /second/i })
    .first()
    .getByRole('button')
    .first()
    .click();
  await say('And you?');
  await answers('This is second, the');
  await openAgain();
  await say('Who is it?');
  await answers('Who is it?');
  const shown = await page.locator('.model-trigger').filter({ visible: true }).innerText();
  await answers(new RegExp(`This is ${shown.split(/\s/)[0]}, the .*Who is it`, 's'));
}

test.each([0, 5])('on this computer, at level %i', async (level) => {
  await writeSettings(user.home, level);
  const page = await start({ OSTREL_STANDIN: `level=${level}` });
  await page.evaluate(
    ([provider, url]) => ostrelAPI.addModel('Second', provider as string, 'second', url as string),
    level < 4 ? ['deepseek', ''] : ['custom', address],
  );
  await chats(page, `Near ${level}`);
});

test('by address', async () => {
  // The one here is patched as soon as Quorvel starts.
  const elsewhere = join(dirname(user.home), 'elsewhere');
  await installEngine(elsewhere);
  const page = await start();
  for (const level of [0, 3, 4, 5, 6]) {
    const home = join(dirname(user.home), `far-${level}`);
    await writeSettings(home, level);
    const engine = await startFarEngine(home, `level=${level}`, join(elsewhere, 'ostrel-agent'));
    ends.push(engine.stop);
    await page.evaluate(
      ([url, key]) => ostrelAPI.setConnectionConfig('remote', url as string, key),
      [engine.url, FAR_KEY],
    );
    await page.keyboard.press('Control+n');
    await chats(page, `Far ${level}`);
  }
});
