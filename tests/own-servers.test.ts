/** Servers of the user's own, each with its key: by name, by address and by preset, in two agents. */
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { practiceModel } from '../peers/model/server.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, createUser, reload } from './application.ts';

/** Each host with the keys that it was sent. The answers come from the proxy that leads to them all. */
const seen = new Map<string, Set<string>>();
const proxy = createServer((request, response) => {
  const { host = '', authorization } = request.headers;
  // The list of its models is also asked for without any.
  if (authorization) seen.set(host, (seen.get(host) ?? new Set()).add(authorization.replace('Bearer ', '')));
  request.url = request.url?.replace(/^http:\/\/[^/]*/, '');
  practiceModel.emit('request', request, response);
});
const keysSeen = () => Object.fromEntries([...seen].map(([host, keys]) => [host, [...keys]]));
let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let page: Page;

beforeAll(async () => {
  [user] = await Promise.all([createUser(), once(proxy.listen(0, '127.0.0.1'), 'listening')]);
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  const config = readFileSync(join(user.home, 'config.yaml'), 'utf8');
  const earlier = ['a', 'b']
    .map(
      (name) =>
        `  - {name: ${name}, base_url: "http://${name}.com.invalid/v1", model: ${name}, key_env: COM_API_KEY}\n`,
    )
    .join('');
  mkdirSync(join(user.home, 'profiles/work'), { recursive: true });
  for (const profile of ['', 'profiles/work']) {
    writeFileSync(
      join(user.home, profile, '.env'),
      'OPENAI_API_KEY=openai\nCUSTOM_API_KEY=general\nCOM_API_KEY=shared\n',
    );
    writeFileSync(join(user.home, profile, 'config.yaml'), config + earlier);
  }
  const rows = ['a', 'b'].map((name) => ({
    ...{ id: name, name: `Earlier ${name}`, provider: `custom:${name}`, model: name, createdAt: 1 },
    baseUrl: `http://${name}.com.invalid/v1`,
  }));
  writeFileSync(join(user.home, 'models.json'), JSON.stringify(rows));
  writeFileSync(join(user.home, 'desktop.json'), '{"locale": "en"}');
  app = await user.start({ http_proxy: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}` });
  page = app.page;
});
afterAll(async () => {
  proxy.close();
  await user.remove();
});

const shown = (selector: string) => page.locator(selector).filter({ visible: true });
const press = (name: string | RegExp) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
async function openModels() {
  await press(/^Management/);
  await page.getByRole('menuitem', { name: 'Providers' }).click();
  await page.getByRole('tab', { name: 'Models', exact: true }).click();
}
/** In the editor of models: a new one, or the one of this name. */
async function save(name: string, { provider, address, key }: { provider?: string; address?: string; key?: string }) {
  await openModels();
  const isNew = address !== undefined;
  await (isNew ? press('Add model') : shown('.model-row').getByText(name).click());
  const dialog = page.getByRole('dialog');
  if (isNew) {
    await dialog.getByLabel('Display name').fill(name);
    if (provider) await dialog.getByLabel('Provider').selectOption(provider);
    await dialog.getByLabel('Base URL').fill(address);
    await dialog.getByLabel('Model ID').fill('practice');
  }
  if (key !== undefined) await dialog.getByLabel('API key').fill(key);
  await dialog.getByLabel('Display name').click();
  await dialog.getByRole('button', { name: isNew ? 'Add model' : 'Update' }).click();
  await dialog.waitFor({ state: 'detached' });
}
async function ask(prompt: string, model: string) {
  await page
    .getByRole('navigation')
    .getByRole('button', { name: /^New chat/ })
    .click();
  await shown('.model-trigger').click();
  await page.locator('.model-list .row', { hasText: model }).locator('.hit').click();
  await shown('.composer textarea').fill(prompt);
  await page.keyboard.press('Enter');
  await shown('.transcript').getByText('For real answers').waitFor();
}

test('each new server gets its own key or none, in every agent; those saved earlier answer as before', async () => {
  await save('One', { address: 'http://one.com.invalid/v1', key: 'key-of-one' });
  await save('Two', { address: 'http://two.com.invalid/v1' });
  await save('Mac', { address: 'http://mac-mini.local:11434/v1', provider: 'ollama' });
  for (const model of ['Earlier a', 'Earlier b', 'One', 'Two', 'Mac']) await ask('Who gets which key?', model);
  const before = { 'a.com.invalid': ['shared'], 'b.com.invalid': ['shared'] };
  const keyless = { 'two.com.invalid': ['no-key-required'], 'mac-mini.local:11434': ['no-key-required'] };
  expect(keysSeen()).toEqual({ ...before, ...keyless, 'one.com.invalid': ['key-of-one'] });

  await save('Earlier a', { key: 'key-of-a' });
  seen.clear();
  for (const model of ['Earlier a', 'Earlier b']) await ask('And with another key?', model);
  expect(keysSeen()).toEqual({ ...before, 'a.com.invalid': ['key-of-a'] });

  await page.evaluate(() => ostrelAPI.setActiveProfile('work'));
  await reload(page);
  seen.clear();
  for (const model of ['One', 'Mac']) await ask('And the other agent?', model);
  expect(keysSeen()).toEqual({ 'one.com.invalid': ['no-key-required'], 'mac-mini.local:11434': ['no-key-required'] });
});
