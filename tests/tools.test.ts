/*
 * Works the Management pages of a running application as a user does, then compares what they show
 * with the files in the home folder and with answers in chats. One user, one registry and one
 * hosted server serve the whole file. The tests run in order and build on each other: the server
 * `days` from the first is needed in the last. A restart replaces `app` and `page`, and the
 * helpers pick up the current page at each call.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createMcpServer } from '../peers/mcp/server.ts';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { serveRegistry } from '../peers/registry/server.ts';
import { root } from '../scripts/build.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, createUser } from './application.ts';
import { FAR_KEY, startFarEngine } from './far-engine.ts';

const SERVER = join(root, 'peers/mcp/server.ts');
/**
 * A part written by hand, with a comment and an indent of its own, that later edits have to live
 * with. The key in its address is one of the values that may not show in the list.
 */
const BY_HAND =
  '# Mine\nmcp_servers:\n    old:   # keep it\n        url: http://127.0.0.1:1/mcp?key=secret\n        enabled: false\n';
const hosted = createMcpServer('open-sesame');
let registry: Awaited<ReturnType<typeof serveRegistry>>;
let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let page: Page;

const file = (name: string) => join(user.home, name);
const read = (name: string) => readFileSync(file(name), 'utf8');

async function start() {
  app = await user.start({ QUORVEL_REGISTRY_URL: registry.origin });
  page = app.page;
}

beforeAll(async () => {
  [user, registry] = await Promise.all([
    createUser(),
    serveRegistry(),
    once(hosted.listen(0, '127.0.0.1'), 'listening'),
  ]);
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  writeFileSync(file('desktop.json'), '{"locale": "en"}');
  writeFileSync(file('config.yaml'), read('config.yaml') + BY_HAND);
  await start();
});
afterAll(async () => {
  hosted.close();
  registry.server.close();
  await user.remove();
});

const press = (name: string | RegExp, within: Page | Locator = page) =>
  within.getByRole('button', { name, exact: true }).click();
const sees = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor();
const tab = (name: string) => page.getByRole('tab', { name, exact: true }).click();
/**
 * The match minds case: `counting` is the installed server, `Counting` the entry in the catalog.
 */
const row = (name: string) => page.locator('.mcp .disclosure').filter({ has: page.getByText(name, { exact: true }) });

async function open(name: string) {
  await press(/^Management/);
  await page.getByRole('menuitem', { name }).click();
}
async function openServers() {
  await open('Tools');
  await tab('MCP Servers');
}
async function newChat(prompt: string, answer: string) {
  await press(/^New chat/, page.getByRole('navigation'));
  await page.locator('.composer textarea:visible').fill(prompt);
  await page.keyboard.press('Enter');
  await sees(answer);
}
/**
 * The keys of `fields` are the labels in the dialog. A Command means a local server, so stdio is
 * chosen before the fields are filled. Waiting until the dialog is gone lets the caller go on with
 * the new row.
 */
async function add(name: string, fields: Record<string, string>) {
  await press('Add server');
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Name').fill(name);
  if (fields.Command) await dialog.getByRole('radio', { name: 'stdio' }).click();
  for (const [label, text] of Object.entries(fields)) await dialog.getByLabel(label, { exact: true }).fill(text);
  await press('Add server', dialog);
  await dialog.waitFor({ state: 'detached' });
}

test('servers are added by hand and from the catalogs, tested, used, and switched off', async () => {
  await openServers();
  await add('words', { Command: process.execPath, Arguments: SERVER, 'Environment variables': 'TOKEN=hidden-value' });
  await add('days', {
    URL: `http://127.0.0.1:${(hosted.address() as AddressInfo).port}/`,
    Authentication: 'Bearer open-sesame',
  });
  for (const name of ['words', 'days']) {
    await press('Test', row(name));
    await row(name).getByText('count_words').waitFor();
  }
  // One value from the environment, one from the authentication and one from BY_HAND's address:
  // none may be readable in the list.
  expect(await page.locator('.mcp').innerText()).not.toMatch(/hidden-value|open-sesame|secret/);

  await press('Browse catalog');
  await press('Install', page.getByRole('region', { name: 'Engine catalog' }));
  await row('clock').waitFor();
  await page.locator('.catalogs .row:focus', { hasText: 'clock' }).waitFor();
  await row('Counting').getByRole('button').click();
  await row('Counting').getByText(SERVER).waitFor();
  await press('Install', row('Counting'));
  await row('counting').waitFor();
  await row('Counting').locator('.hit:focus').waitFor();

  // The prompt names server, tool and arguments, and the answer begins with the server's name,
  // which shows where the call went. From January 1 to February 1 it is 31 days.
  await newChat('!use:words/count_words {"text": "one two three"}', 'words answers: 3 words');
  await newChat('!use:days/days_between {"from": "2026-01-01", "to": "2026-02-01"}', 'days answers: 31 days');
  await newChat('!use:counting/count_words {"text": "one"}', 'counting answers: 1 words');
  await openServers();
  await row('words').getByRole('switch').click();
  await sees('MCP server disabled.');
  await newChat('!use:words/count_words {}', 'has no server named words');
});

test('a server that hangs or prints without end is stopped, and nothing of it stays', async () => {
  await openServers();
  for (const [fault, words] of [
    ['flood', 'printed without end'],
    ['hang', 'no answer in time'],
  ] as const) {
    // The arguments stand one to a line. The home folder is passed along as a mark, so that the
    // search through the processes below finds this user's server and not another's.
    await add(fault, { Command: process.execPath, Arguments: `${SERVER}\n--${fault}\n${user.home}` });
    await press('Test', row(fault));
    await sees(words);
    // The arguments are listed with spaces between them, hence the space in the text looked for;
    // -ww keeps long lines from being cut, which could hide the mark. The process must be gone by
    // the time the message shows.
    expect(execFileSync('ps', ['-eww', '-o', 'args'], { encoding: 'utf8', maxBuffer: 1e8 })).not.toContain(
      `--${fault} ${user.home}`,
    );
    await press('Remove', row(fault));
    await press('Remove', page.getByRole('alertdialog'));
    await row(fault).waitFor({ state: 'detached' });
  }
});

test('one toolset goes off alone and for good; a file that is read-only says so', async () => {
  const toolset = (name: string) => page.getByRole('switch', { name: new RegExp(`^${name}`) });
  await open('Tools');
  await toolset('File Operations').click();
  await expect.poll(() => read('config.yaml')).toContain('platform_toolsets');
  // The restart shows that the choice is kept in the file and not merely in the running process.
  await app.quit();
  await start();
  await newChat('!tool', 'the toolset file is switched off');
  await open('Tools');
  await expect.poll(() => page.getByRole('switch', { checked: true }).count()).toBe(18);

  // The write must fail now: the alert names the file and the switch goes back to on. The mode is
  // restored at the end for later writes.
  chmodSync(file('config.yaml'), 0o400);
  await toolset('Terminal').click();
  await page.getByRole('alert').getByText('config.yaml').waitFor();
  await expect.poll(() => toolset('Terminal').isChecked()).toBe(true);
  chmodSync(file('config.yaml'), 0o600);
});

test("what is typed about memory and persona is kept, and nothing of the agent's is written over", async () => {
  await open('Memory');
  await press('Add memory');
  await page.keyboard.type('Drinks tea');
  await press('Save');
  await press('Edit');
  await page.getByRole('textbox', { name: 'Edit' }).fill('Drinks green tea');
  // The file changes while the editor is open. The first Save therefore only warns, and the second
  // adds the text as an entry of its own, after a line with §.
  writeFileSync(file('memories/MEMORY.md'), 'Drinks coffee');
  await press('Save');
  await sees('Saving adds your text as a new entry');
  await press('Save');
  await expect.poll(() => read('memories/MEMORY.md')).toBe('Drinks coffee\n§\nDrinks green tea');

  const persona = page.getByRole('textbox', { name: /SOUL\.md/ });
  await tab('Persona');
  // Left unsaved here, since the draft has to outlive the change of tabs.
  await persona.fill('Half a persona');
  await tab('Providers');
  const provider = page.getByRole('region', { name: 'mem0' });
  const before = read('.env');
  await press('Activate', provider);
  await provider.getByText('Active', { exact: true }).waitFor();
  await provider.locator('input').focus();
  await provider.locator('input').blur();
  expect(read('.env')).toBe(before);
  await provider.locator('input').fill('m0-key');
  page.on('dialog', () => {}); // Without it, this end of the line would let the window close.
  // Asks to close while a key is typed but not yet saved. Cancel keeps the window and writes
  // nothing; leaving the field is what saves the key.
  await page.close({ runBeforeUnload: true });
  await press('Cancel', page.getByRole('alertdialog'));
  expect(read('.env')).toBe(before);
  await provider.locator('input').blur();
  await expect.poll(() => read('.env')).toBe(`${before}MEM0_API_KEY=m0-key\n`);

  await tab('Persona');
  expect(await persona.inputValue()).toBe('Half a persona');
  // The file now holds a text that the draft wasn't based on, so Save refuses and only the
  // explicit replacement writes.
  writeFileSync(file('SOUL.md'), 'Written by the agent');
  await press('Save');
  await sees('nothing was written');
  expect(read('SOUL.md')).toBe('Written by the agent');
  await press('Replace with mine');
  await expect.poll(() => read('SOUL.md')).toBe('Half a persona');
});

test('a change meant for one list never reaches another profile or engine', async () => {
  // The far engine has a `days` of its own, marked by /far in its address, beside the one that the
  // first test added at home. A removal sent to the wrong list would thus find something to
  // remove.
  const farHome = join(dirname(user.home), 'far');
  mkdirSync(farHome);
  writeFileSync(join(farHome, 'config.yaml'), 'mcp_servers:\n  days: {url: "http://127.0.0.1:1/far"}\n');
  const far = await startFarEngine(farHome);
  try {
    await openServers();
    await row('days').waitFor();
    const refusals = await page.evaluate(
      async ([url, key]) => {
        // Takes the scope from a listing, lets something change, then removes with the old scope.
        // Going to `work` and back has to count as a change, although the profile ends up the
        // same.
        const removal = async (meanwhile: () => Promise<unknown>) => {
          const { scope } = await ostrelAPI.listMcpServers('default');
          await meanwhile();
          return (await ostrelAPI.removeMcpServer('days', 'default', scope)).error;
        };
        await ostrelAPI.createProfile('work');
        // The elements are awaited in turn. The second leaves the connection on the far engine,
        // where the rest of the test takes place.
        return [
          await removal(() => ostrelAPI.setActiveProfile('work').then(() => ostrelAPI.setActiveProfile('default'))),
          await removal(() => ostrelAPI.setConnectionConfig('remote', url, key)),
        ];
      },
      [`http://127.0.0.1:${far.port}`, FAR_KEY] as const,
    );
    expect(refusals).toEqual(['mcp-scope-changed', 'mcp-scope-changed']);
    await row('days').getByText('/far').waitFor();
    await add('there', { Command: process.execPath, Arguments: SERVER });
    await press('Test', row('there'));
    await sees('2 tools found');
    await row('days').getByRole('switch').click();
    await sees('MCP server disabled.');
    await press('Browse catalog');
    await press('Install');
    await row('clock').waitFor();
    // The home config still has its `days` and knows nothing of `there`, which was added while
    // connected to the far engine.
    expect(read('config.yaml')).toContain('days:');
    expect(read('config.yaml')).not.toContain('there:');
  } finally {
    far.stop();
  }
});
