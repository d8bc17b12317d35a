/*
 * Works through the settings dialog of a real application: proxy and appearance across a restart,
 * backup and import, logs and the debug dump, a profile's broken key, and the key of a remote
 * connection. A small HTTP server inside the test plays both the proxy and the remote engine and
 * notes each address it is asked for. The tests share the application, its files and that server,
 * and their order matters: later ones look for the question and the proxy address of the first,
 * and the last one quits the application.
 */
import { once } from 'node:events';
import { appendFileSync, chmodSync, mkdirSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, createUser } from './application.ts';
import { choosePath } from './chooser.ts';

const SECRET = 'sk-0123456789abcdefghij';
const MODEL = 'model: {provider: custom, default: m, base_url: "http://model.made-up.example/v1"}\n';

/** A proxy that knows the made-up host; asked directly, it is a remote engine that takes every key. */
const heard: string[] = [];
const server = createServer((request, response) => {
  heard.push(request.url ?? '');
  // One reply serves every other path: it has a status and empty lists.
  if (!request.url?.endsWith('/chat/completions'))
    return void response
      .writeHead(200, { 'content-type': 'application/json' })
      .end('{"status": "ok", "data": [], "sessions": []}');
  const chunk = { choices: [{ delta: { content: 'Through the proxy.' }, finish_reason: 'stop' }] };
  response
    .writeHead(200, { 'content-type': 'text/event-stream' })
    .end(`data: ${JSON.stringify(chunk)}\n\ndata: [DONE]\n\n`);
});

let user: Awaited<ReturnType<typeof createUser>>;
let application: Application;
let page: Page;
let address: string;
const file = (...names: string[]) => join(user.home, ...names);
const read = (...names: string[]) => readFileSync(file(...names), 'utf8');

async function start() {
  application = await user.start();
  page = application.page;
  await page.getByRole('textbox').waitFor();
}

beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  // The locators below look for English words, so the language is set before the first start.
  writeFileSync(file('desktop.json'), '{"locale": "en"}');
  writeFileSync(file('config.yaml'), MODEL);
  writeFileSync(file('.env'), `CUSTOM_API_KEY=${SECRET}\n`);
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await start();
});
afterAll(async () => {
  server.close();
  await user.remove();
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const radio = (name: string) => page.getByRole('radio', { name, exact: true });
const visible = (text: string | RegExp) => page.getByText(text).filter({ visible: true });
const shown = (text: string | RegExp) => visible(text).first().waitFor();

/**
 * Opens the dialog if there is none and otherwise only changes the section, so tests can call it
 * from either state.
 */
async function settings(section: string) {
  if (!(await page.getByRole('dialog').count())) await page.keyboard.press('Control+,');
  await page.getByRole('dialog').getByRole('navigation').getByRole('button', { name: section }).click();
}

async function close() {
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

async function say(text: string) {
  // Playwright refuses to fill when several text boxes match. A dialog with fields of its own must
  // therefore be closed first.
  await page.getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
}

test('the next message goes through a new proxy, and every setting is there after a restart', async () => {
  // Started before the proxy is entered, so that the new address has to reach what is already
  // running.
  await page.evaluate(() => ostrelAPI.startDashboard());
  await settings('Connection');
  await page.getByLabel('HTTP Proxy').fill(address);
  await page.keyboard.press('Enter');
  await shown(/^Saved$/);
  await close();
  await say('First question');
  await shown('Through the proxy.');
  // The answer alone shows that the proxy was used, since the made-up host cannot be reached
  // directly. This adds that nothing was asked of the server under another address.
  expect(heard.filter((url) => !url.startsWith('http://model.made-up.example/'))).toEqual([]);

  await settings('Connection');
  // A config file that its owner may only read makes the save fail. The message has to name the
  // file and the switch has to fall back to off. Write permission is given back before the second
  // click, which must succeed.
  chmodSync(file('config.yaml'), 0o400);
  await page.getByLabel('Force IPv4').click();
  await shown(/Not saved\..*config\.yaml/);
  expect(await page.getByLabel('Force IPv4').isChecked()).toBe(false);
  chmodSync(file('config.yaml'), 0o600);
  await page.getByLabel('Force IPv4').click();
  await expect.poll(() => read('config.yaml')).toMatch(/force_ipv4: true\n/);
  await settings('Appearance');
  // All three choices are still checked after the restart, so they belong to different groups.
  // Where a name occurs in more than one group, last() takes the later one.
  for (const choice of ['Dark', 'System', 'Hide']) await radio(choice).last().click();
  await page.getByLabel('Rounded corners').click();
  await page.evaluate(() => ostrelAPI.setAutoUpgradeEnabled(false));
  await settings('Language');
  await page.getByRole('switch', { checked: true }).click();
  await page.getByRole('switch', { checked: false }).waitFor();
  await settings('Privacy');
  await page.getByRole('switch').click();

  await application.quit();
  await start();
  await settings('Appearance');
  // The checked radios are listed in page order, so an extra choice or one in another group fails
  // too.
  expect(await page.getByRole('radio', { checked: true }).allInnerTexts()).toEqual(['Dark', 'System', 'Hide']);
  expect(await page.getByLabel('Rounded corners').isChecked()).toBe(false);
  expect(await page.evaluate(() => ostrelAPI.getAutoUpgradeEnabled())).toBe(false);
  await settings('Language');
  await page.getByRole('switch', { checked: false, disabled: false }).waitFor();
  await settings('Privacy');
  expect(await page.getByRole('switch').isChecked()).toBe(true);
  await settings('Connection');
  await page.getByRole('switch', { checked: true }).waitFor();
  expect(await page.getByLabel('HTTP Proxy').inputValue()).toBe(address);
});

test('a backup brings conversations and settings back; huge logs are read, and a dump holds no secret', async () => {
  await settings('Data');
  await button('Export Backup').click();
  await shown(/Backup created: .*\.tar/);
  // From here on the settings cannot be parsed and the titles are wrong. Only an import that
  // restores both lets the checks for the proxy address and for 'First question' pass.
  writeFileSync(file('config.yaml'), 'damaged: [\n');
  await page.evaluate(async () => {
    for (const { id } of await ostrelAPI.listCachedSessions(10, 0)) await ostrelAPI.updateSessionTitle(id, 'Spoiled');
  });
  // The names in the folder are joined into a single path, which is right only while it holds
  // exactly one backup.
  await choosePath(page, () => button('Import Backup').click(), file('backups', ...readdirSync(file('backups'))));
  await button('Import').click();
  await shown('Import complete');
  expect(read('config.yaml')).toContain(address);

  await settings('Logs & Diagnostics');
  for (const name of ['agent', 'errors', 'desktop', 'gateway']) {
    const log = file('logs', `${name}.log`);
    // Appending nothing creates a log that is not there yet, as truncateSync needs an existing
    // file.
    appendFileSync(log, '');
    // Sets the length to 100 << 20, which is 104,857,600 bytes; a shorter file is filled up with
    // zero bytes. The 400 lines of 14 bytes appended next put 5,600 bytes of text between these
    // and the last line, which must be shown.
    truncateSync(log, 100 << 20);
    appendFileSync(log, `${'\nan older line'.repeat(400)}\nthe end of ${name}\n`);
    await radio(name).click();
    await shown(`the end of ${name}`);
  }

  await settings('About & Updates');
  await button('Debug Dump').click();
  const dump = await page.getByRole('region', { name: 'Debug Dump' }).innerText();
  // Finding 'Python' shows that the dump has content, without which the absence of the secret
  // would prove nothing.
  expect([dump.includes('Python'), dump.includes(SECRET)]).toEqual([true, false]);
  await close();
  await page.getByRole('navigation').getByText('First question').click();
  await shown('Through the proxy.');
});

test("a named profile's broken key is told in its chats only, and mended from there", async () => {
  const banner = visible('Configuration problems found');
  const chatWith = async (name: string) => {
    await page.getByRole('button', { name: /^Manage/ }).click();
    await page.getByRole('menuitem', { name: 'Manage profiles' }).click();
    await page.getByRole('row').filter({ hasText: name }).getByRole('button', { name: 'Chat' }).click();
    await page.getByRole('textbox').waitFor();
  };
  // Replaces the whole file, giving each key a zero-width space that no one can see: the value
  // looks like sk-abc but has one character more. The repair has to leave exactly sk-abc.
  const spoil = (keys: string[]) =>
    writeFileSync(file('profiles/work/.env'), keys.map((key) => `${key}=sk-\u200babc\n`).join(''));
  mkdirSync(file('profiles/work'), { recursive: true });
  writeFileSync(file('profiles/work/config.yaml'), MODEL);
  spoil(['CUSTOM_API_KEY']);
  await chatWith('work');
  await banner.waitFor();
  // This tab belongs to a chat outside the 'work' profile, so the banner must not follow there.
  await page.getByRole('tab', { name: /First question/ }).click();
  await banner.waitFor({ state: 'hidden' });

  await chatWith('work');
  await page.locator('.health-banner:visible').getByRole('button', { name: 'Dismiss' }).click();
  // The draft gives this tab something to keep, so Control+n opens a further chat. The empty field
  // on the next lines is the sign that the new one is in front.
  await page.getByRole('textbox').fill('A draft keeps this tab');
  await page.keyboard.press('Control+n');
  await expect.poll(() => page.getByRole('textbox').inputValue()).toBe('');
  // count() looks once and does not wait. Asking for the profile's state first gives a banner that
  // should have stayed away the time to show itself.
  await page.evaluate(() => ostrelAPI.getConfigHealth('work'));
  expect(await banner.count()).toBe(0);
  // The dismissal covered the one broken key. With a second one the problems are different, and
  // the banner has to return.
  spoil(['CUSTOM_API_KEY', 'OTHER_TOKEN']);
  await page.evaluate('window.dispatchEvent(new Event("focus"))');

  await button('Show details').click();
  // Showing the details must also move the keyboard focus to the report, which names the file at
  // fault.
  await page.locator('#backend-self-check:focus').getByText(file('profiles/work/.env')).waitFor();
  await button('Fix').click();
  await shown('No problems found');
  expect(read('profiles/work/.env')).toContain('OTHER_TOKEN=sk-abc');
  expect(await page.locator('.health-banner').count()).toBe(0);
});

test('a remote key is saved, kept, replaced and removed, and the page never gets it', async () => {
  const key = page.getByLabel('API Key', { exact: true });
  // Saves the remote connection. An undefined key leaves the field as it is and an empty one
  // clears it; length is the number of dots to be seen afterwards, 9 for 'first-key' and 14 for
  // 'the-second-key'.
  async function save(typed: string | undefined, length: number) {
    await radio('Remote').click();
    // Two different addresses in turn make sure that the field changes on later calls too, when it
    // may already hold the right one.
    await page.getByLabel('Remote URL').fill(`${address}/`);
    await page.getByLabel('Remote URL').fill(address);
    if (typed !== undefined) await key.fill(typed);
    await button('Save').click();
    await shown('Connection saved');
    expect(await key.inputValue()).toBe('•'.repeat(length));
    // The dots only stand for the key in the page. Saved in its place, they would overwrite the
    // real one.
    expect(read('desktop.json')).not.toContain('•');
    expect(JSON.stringify(await page.evaluate(() => ostrelAPI.getConnectionConfig()))).not.toMatch(
      /first-key|the-second/,
    );
  }
  await settings('Connection');
  await save('first-key', 9);
  await radio('Local').click();
  await shown('Switched to local mode');
  // Nothing is typed this time: nine dots mean that the first key has outlived the change to local
  // mode and back.
  await save(undefined, 9);
  await save('the-second-key', 14);
  await save('', 0);
  expect(await application.quit()).toBe(0);
});
