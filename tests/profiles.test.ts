/*
 * Drives one window of the application, with an installed engine, through creating, editing,
 * deleting, mending and instructing profiles, and compares what the window shows with the files in
 * the user's home. The tests build on each other and must run in order: `work` from the first is
 * broken in the second, `keyed` from the second is rewritten in the third, and the third ends the
 * application. Model requests to the address in `keyed` go through `http_proxy` to a local server,
 * which answers only when the right key comes along.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, createUser } from './application.ts';
import { engineProcessesIn } from './machine.ts';
import { besideEngine } from './on-windows.ts';

const KEY = '0123456789abcdef.glm';

/** As the engine's proxy, it stands in for a provider that wants its key. */
const provider = createServer((request, response) => {
  // The whole header has to match, so "The key is good." in the window proves that the key from
  // `.env` went out with the request.
  if (request.headers.authorization !== `Bearer ${KEY}`) return void response.writeHead(401).end('{}');
  const chunk = { choices: [{ delta: { content: 'The key is good.' }, finish_reason: 'stop' }] };
  response
    .writeHead(200, { 'content-type': 'text/event-stream' })
    .end(`data: ${JSON.stringify(chunk)}\n\ndata: [DONE]\n\n`);
});

let user: Awaited<ReturnType<typeof createUser>>;
let application: Application;
let page: Page;
/**
 * The home is looked up at each call, because `user` gets its value only in `beforeAll`.
 */
const file = (...names: string[]) => join(user.home, ...names);
const read = (...names: string[]) => readFileSync(file(...names), 'utf8');

// Whatever the application reads at its start must lie in the home before `user.start`, and the
// provider must be listening before its port can go into the proxy address. `no_proxy` keeps calls
// to local servers from going that way too. The locale is fixed because the tests look for English
// words.
beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  writeFileSync(file('desktop.json'), '{"locale": "en"}');
  await once(provider.listen(0, '127.0.0.1'), 'listening');
  const proxy = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
  application = await user.start({ http_proxy: proxy, no_proxy: '127.0.0.1,localhost' });
  page = application.page;
});
afterAll(async () => {
  provider.close();
  await user.remove();
});

/**
 * Asks the engine itself rather than the window. A command that fails in whatever way counts as
 * "not known", so a `false` means something only after the same call has given `true`, as in the
 * first test.
 */
function engineKnows(profile: string): Promise<boolean> {
  const words = [file('ostrel-agent/ostrel'), 'profile', 'show', profile];
  const [program, ...all] = besideEngine(file('ostrel-agent/venv/bin/python'), ...words);
  const shown = promisify(execFile)(program, all, {
    env: { ...process.env, OSTREL_HOME: user.home },
  });
  return shown.then(Boolean, () => false);
}

const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * The exact match on the name keeps a row from being found by a longer text that merely contains
 * it.
 */
const row = (name: string) => page.getByRole('row').filter({ has: page.getByText(name, { exact: true }) });
const shown = (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();

async function showProfiles() {
  await page.getByRole('button', { name: /^Manage/ }).click();
  await page.getByRole('menuitem', { name: 'Manage profiles' }).click();
}

/**
 * Needs the profile page to be open. It waits for the new row, so the next step can click it or
 * clone from it.
 */
async function create(name: string, source: string) {
  await button('New profile').click();
  await page.getByLabel('Name', { exact: true }).fill(name);
  await page.getByLabel('Clone from').selectOption(source);
  await button('Create').click();
  await row(name).waitFor();
}

/**
 * Playwright refuses to fill when several elements match, so this also requires that just one
 * textbox is exposed after the click.
 */
async function chatWith(name: string, text: string) {
  await row(name).getByRole('button', { name: 'Chat' }).click();
  await page.getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
}

test('two profiles side by side, and one is deleted under its open tab', async () => {
  await showProfiles();
  await create('work', 'default');
  await create('twin', 'work');
  expect([await engineKnows('work'), await engineKnows('twin')]).toEqual([true, true]);

  // Selecting the row makes `work` the active profile. The file is read only after "Running"
  // appears, since nothing else tells that the change is through.
  await row('work').getByText('work').click();
  await row('work').getByText('Running').waitFor();
  expect(read('active_profile')).toBe('work\n');
  await chatWith('work', 'At work !tool');
  await shown('The file has two lines');
  await showProfiles();
  await chatWith('twin', 'As twin !tool');
  await shown('The file has two lines');

  await showProfiles();
  // The picture is a screenshot of the page, and the face must arrive 128 pixels wide. Polling
  // gives the image time to load, as its width is 0 until then.
  await row('twin').getByRole('button', { name: 'Edit appearance' }).click();
  await page.getByRole('radio').nth(3).check();
  await page
    .locator('.profile-dialog input[type=file]')
    .setInputFiles({ name: 'a.png', mimeType: 'image/png', buffer: await page.screenshot() });
  await expect.poll(() => page.locator('.face img').evaluate((image) => Reflect.get(image, 'naturalWidth'))).toBe(128);
  // The confirming button bears the same name as the first, so it is looked for inside the alert.
  // The checks below don't wait, and therefore come after the dialog has gone.
  await button('Delete profile').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete profile' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await page.getByRole('tab', { name: /As twin/ }).count()).toBe(0);
  // Asking for the deleted profile's dashboard must not bring the profile back. That is why the
  // folder, the engine and the processes are examined after this call and not before it.
  expect(await page.evaluate(() => ostrelAPI.startDashboard('twin'))).toMatchObject({ running: false });
  expect([existsSync(file('profiles/twin')), await engineKnows('twin')]).toEqual([false, false]);
  expect(engineProcessesIn(user.home).filter(({ command }) => command.includes('twin'))).toEqual([]);
  // An appliance can be connected to the profile that the engine goes on with.
  expect(await page.evaluate(() => ostrelAPI.getIntranetStatus())).toMatchObject({ profile: 'default' });

  // Here the folder vanishes without the application's doing. The click on the stale row has to
  // end in a message, with `default` active again.
  await create('gone', 'default');
  rmSync(file('profiles/gone'), { recursive: true });
  await row('gone').getByText('gone').click();
  await shown('gone no longer exists');
  await row('default').getByText('Active').waitFor();
});

test('a key under a wrong name is found and mended, while a broken profile harms no other', async () => {
  writeFileSync(file('profiles/work/config.yaml'), 'model:\n  default: a: b\n');
  await create('keyed', 'default');
  writeFileSync(
    file('profiles/keyed/config.yaml'),
    'model: {provider: glm, default: m, base_url: "http://open.bigmodel.cn/api/paas/v4"}\n',
  );
  // The key is right but its name is not the one asked for, so the chat must name `GLM_API_KEY`.
  // The address above is plain `http`, which lets the proxy see the request and its header;
  // `https` would ask it for a tunnel instead.
  writeFileSync(file('profiles/keyed/.env'), `ZHIPU_API_KEY=${KEY}\n`);
  await row('keyed').getByRole('button', { name: 'Chat' }).click();
  await shown(/GLM_API_KEY/);

  const findings = async (name: string) => (await page.evaluate((it) => ostrelAPI.getConfigHealth(it), name)).issues;
  expect(await findings('work')).toMatchObject([{ message: 'config.yaml can’t be read at line 2.' }]);
  // The repair gets the code and context of the finding itself. Without a mendable finding, the
  // next line fails before the empty code is ever sent.
  const mismatch = (await findings('keyed')).find(({ autoFixable }) => autoFixable);
  expect(mismatch?.fixDescription).toBe('Copy ZHIPU_API_KEY → GLM_API_KEY in .env.');
  await page.evaluate((it) => ostrelAPI.autofixConfigIssue(it?.code ?? '', 'keyed', it?.context), mismatch);
  expect(await findings('keyed')).toEqual([]);
  // The notice in the open chat must go away by itself, and the message is then sent without a
  // restart.
  await page.getByText(/GLM_API_KEY/).waitFor({ state: 'hidden' });
  await page.getByRole('textbox').fill('Hello');
  await page.keyboard.press('Enter');
  await shown('The key is good.');
  expect(read('profiles/keyed/config.yaml')).toContain('【语言】');
});

test('the language instruction leaves no trace, and the agent’s memory is not overwritten', async () => {
  // The switch names no profile, while the preparation names `keyed`. Both are awaited, so the
  // file can be read right afterwards.
  const language = (enabled: boolean) =>
    page.evaluate(async (it) => {
      await ostrelAPI.setChineseReasoningEnabled(it);
      await ostrelAPI.prepareLocalChineseReasoning('keyed');
    }, enabled);
  // The prompt is a YAML block indented by four spaces. An added line needs the same indentation,
  // or it would fall out of the block; hence the spaces in front of the marker in the check below.
  const own = '# mine\nagent:\n  system_prompt: |\n    Be brief.\n';
  writeFileSync(file('profiles/keyed/config.yaml'), own);
  await language(true);
  expect(read('profiles/keyed/config.yaml')).toContain('    Be brief.\n    【语言】');
  await language(false);
  // An engine that starts meanwhile adds settings of its own.
  expect(read('profiles/keyed/config.yaml')).toContain(own);
  expect(read('profiles/keyed/config.yaml')).not.toMatch(/【语言】|desktop_chinese/);

  // The update names entry 0, its new text and the text that the caller last saw. The file no
  // longer holds "old" by then, so the call must be refused and leave the file as it is.
  await page.evaluate(() => ostrelAPI.addMemoryEntry('old', 'keyed'));
  writeFileSync(file('profiles/keyed/memories/MEMORY.md'), 'by the agent');
  await expect(page.evaluate(() => ostrelAPI.updateMemoryEntry(0, 'mine', 'keyed', 'old'))).rejects.toThrow(
    'changed-meanwhile',
  );
  expect(read('profiles/keyed/memories/MEMORY.md')).toBe('by the agent');
  // Ends the application that all tests share, so nothing that needs the page can follow.
  expect(await application.quit()).toBe(0);
});
