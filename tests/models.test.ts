/*
 * Drives one application against two practice model servers and checks which model answers, in the
 * chats and at the gateway's own HTTP address. The tests share the application, the home and the
 * configuration, and build on each other: the second leaves "third" as the default, which the
 * later key test expects. They must therefore run in order and not singly. Answers name their
 * model, so the text on the page is enough to tell who spoke.
 */
import type { ChildProcess } from 'node:child_process';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, createUser } from './application.ts';
import { engineProcessesIn } from './machine.ts';
import { startPracticeModel } from './practice-model.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
const servers: ChildProcess[] = [];
/**
 * Empty until beforeAll has started the servers; config() reads them when it is called, so it must
 * not be called earlier.
 */
let [first, second] = ['', ''];

const read = (name: string) => readFile(join(user.home, name), 'utf8');
/**
 * Second and Third share one address while First has another. Going from practice to Second thus
 * changes the endpoint, and from Second to Third only the model, which is the difference that the
 * default test measures.
 */
const config = (model: string, address: string) => `# Mine.
model:
  provider: custom
  default: ${model}
  base_url: ${address}
custom_providers:
  - {name: First, model: practice, base_url: "${first}"}
  - {name: Second, model: second, base_url: "${second}"}
  - {name: Third, model: third, base_url: "${second}"}
`;

beforeAll(async () => {
  user = await createUser();
  [first, second] = await Promise.all([startPracticeModel(servers), startPracticeModel(servers)]);
  await mkdir(user.home, { recursive: true });
  // Written before the start, so the application finds a configured model and goes on to the
  // installation.
  await writeFile(join(user.home, 'config.yaml'), config('practice', first));
  app = await user.start();
  await app.page.getByRole('button', { name: '开始使用' }).click();
  await app.page.getByRole('button', { name: '安装 Quorvel' }).click();
});
afterAll(async () => {
  for (const server of servers) server.kill();
  await user.remove();
});

/**
 * Other chats can stay in the page unseen, so locators are narrowed to what is visible; otherwise
 * one selector could match several chats.
 */
const shown = (page: Page, selector: string) => page.locator(selector).filter({ visible: true });
const openPicker = (page: Page) => shown(page, '.model-trigger').click();
const newChat = (page: Page) => page.keyboard.press('Control+n');
const answerOf = (page: Page, model: string) =>
  page.getByRole('main').getByText(`This is ${model}, the`).filter({ visible: true });

async function say(page: Page, text: string) {
  await shown(page, 'textarea').fill(text);
  await page.keyboard.press('Enter');
}

async function makeDefault(page: Page, name: string) {
  await openPicker(page);
  await page.locator('.model-list .row', { hasText: name }).getByRole('button', { name: '默认模型' }).click();
}

/** Asked of its record alone: one that is asked for answers is at work, and isn't replaced. */
const gatewayFollows = (before: number) =>
  expect.poll(async () => JSON.parse(await read('gateway.pid').catch(() => '{}')).pid ?? before).not.toBe(before);

async function gateway() {
  // Asked for on each call, since the key is the application's to set.
  const key = (await app.page.evaluate(() => ostrelAPI.getEnv())).API_SERVER_KEY;
  const answer = await fetch(`http://127.0.0.1:${user.apiPort}/v1/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${key}` },
    body: JSON.stringify({ messages: [{ role: 'user', content: 'Who?' }] }),
  });
  // The model is the name between double asterisks in the answer: "**second**" gives "second". An
  // answer without one gives undefined, which fails the comparisons.
  return { pid: JSON.parse(await read('gateway.pid')).pid, model: /\*\*([\w-]+)\*\*/.exec(await answer.text())?.[1] };
}

test('each chat answers with its own model, also after a restart', async () => {
  await openPicker(app.page);
  await app.page.getByPlaceholder('输入模型名称').fill('typed');
  await app.page.keyboard.press('Enter');
  await shown(app.page, '.model-trigger').getByText('typed').waitFor();
  await say(app.page, 'Chosen by hand');
  await app.page.getByRole('main').getByText('For real answers').waitFor();
  await answerOf(app.page, 'typed').waitFor();
  await newChat(app.page);
  await say(app.page, 'Left as it is');
  await answerOf(app.page, 'practice').waitFor();
  // A model typed into the picker belongs to its chat alone; the file's default must not follow
  // it.
  expect(await read('config.yaml')).toContain('default: practice');

  await app.quit();
  app = await user.start();
  await app.page.getByRole('navigation').getByText('Chosen by hand').click();
  await answerOf(app.page, 'typed').waitFor();
  await say(app.page, 'Once more');
  // One answer comes from the stored conversation and one is new, so two in all show that the chat
  // kept "typed" over the restart.
  await expect.poll(() => answerOf(app.page, 'typed').count()).toBe(2);
});

test('a default is proved on the engine; the gateway is replaced for another endpoint, not for another model', async () => {
  const { page } = app;
  await page.evaluate(() => ostrelAPI.startGateway());
  // The array is evaluated from left to right: the gateway has answered before the file is read,
  // so both describe the state before the change.
  const [before, file] = [await gateway(), await read('config.yaml')];
  await newChat(page);
  await makeDefault(page, 'Second');
  // Sent without waiting for the notice that the default has changed, so the message meets the
  // change while it is under way.
  await say(page, 'Sent meanwhile');
  await page.getByText('second 已是新聊天的默认模型').waitFor();
  await shown(page, '.chat').getByText('For real answers').waitFor();
  // Quotes are dropped on both sides, as the rewriting may set them differently. All else must
  // match, including the "# Mine." line and the list of providers, so only the default and its
  // address may change.
  expect((await read('config.yaml')).replaceAll('"', '')).toBe(
    file
      .replace(`default: practice\n  base_url: ${first}`, `default: second\n  base_url: ${second}`)
      .replaceAll('"', ''),
  );
  // The probe's session has to be both opened and closed in the log; [\s\S]* lets other lines
  // stand between the two.
  expect(await read('logs/agent.log')).toMatch(
    /opened: source=desktop-model-switch-probe model=second[\s\S]*closed: source=desktop-model-switch-probe/,
  );
  // A missing or half-empty record counts as the old pid, so the wait ends only when another pid
  // is written. The gateway itself is asked only after that.
  await gatewayFollows(before.pid);
  await expect.poll(() => page.evaluate(() => ostrelAPI.isGatewayStopped())).toBe(false);
  const after = await gateway();
  expect([before.model, after.model, after.pid === before.pid]).toEqual(['practice', 'second', false]);
  // Exactly one answer: the message sent during the change was neither lost nor answered twice.
  expect(await shown(page, '.chat').getByText('For real answers').count()).toBe(1);

  await makeDefault(page, 'Third');
  await page.getByText('third 已是新聊天的默认模型').waitFor();
  // The same pid with a new model: the endpoint stayed, so the gateway did too.
  expect(await gateway()).toEqual({ pid: after.pid, model: 'third' });
});

test('a key is stored at once, and the processes are renewed when the running answer has ended', async () => {
  const { page } = app;
  const before = await gateway();
  await newChat(page);
  await say(page, '!slow:6');
  const stop = page.getByRole('button', { name: '停止' });
  // The first numbers prove that the answer is running before the key is stored. The count to 6
  // further down proves that it wasn't cut off by the renewal.
  await expect.poll(() => shown(page, '.chat').innerText()).toContain('1 2');
  expect(await page.evaluate(() => ostrelAPI.setEnv('OPENAI_API_KEY', 'new-key'))).toBe(true);
  expect(await read('.env')).toContain('OPENAI_API_KEY=new-key');
  // The key is in the file already, but the processes that run without it are held until the
  // answer ends.
  expect(await page.evaluate(() => ostrelAPI.isEngineRenewalWaiting())).toBe(true);
  await stop.waitFor({ state: 'detached' });
  expect(await shown(page, '.chat').innerText()).toContain('1 2 3 4 5 6');

  await gatewayFollows(before.pid);
  await say(page, 'After the key');
  await answerOf(page, 'third').waitFor();
});

test('a damaged library is set aside; after the quit only the gateway is left', async () => {
  // Cut off in the middle of a string, so it can't be parsed.
  await writeFile(join(user.home, 'models.json'), '[{"id": "cut');
  await app.page.evaluate((address) => ostrelAPI.addModel('New', 'custom', 'new', address), first);
  const kept = (await readdir(user.home)).filter((name) => name.startsWith('models.json.damaged'));
  // Compares the whole list, so there must be exactly one copy, with the damaged text unchanged.
  expect(await Promise.all(kept.map(read))).toEqual(['[{"id": "cut']);

  expect(await app.page.evaluate((address) => ostrelAPI.setModelConfig('custom', 'new', address), first)).toBe(true);
  await app.quit();
  expect(engineProcessesIn(user.home).filter(({ command }) => command.includes(' serve '))).toEqual([]);
  // Each "token=" in the log must be followed by three asterisks: "token=***" passes, "token=abc"
  // fails.
  expect(await read('dashboard-stderr.log')).not.toMatch(/token=(?!\*\*\*)/);
});
