/*
 * Sets up models, keys and sign-ins through the Chinese windows, then checks both the answers in
 * the chat and what was stored. Two local model servers differ only in their port, which shows
 * whether keys and routes are told apart by more than the host. The tests share one home and
 * depend on their order: the first needs a home without a model, and the third works with the
 * default that the second leaves. The helpers look up `app.page` at each call, so they still work
 * after the third test restarts the application.
 */
import type { ChildProcess } from 'node:child_process';
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, createUser } from './application.ts';
import { startPracticeModel } from './practice-model.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
/**
 * Each server is entered here before its address is awaited, so `afterAll` can end it even when
 * the start fails.
 */
const servers: ChildProcess[] = [];
let [first, second] = ['', ''];

/** With a browser that only notes what it is asked to open. */
async function start() {
  // The folder lies beside the home and comes first in `PATH`, so its `xdg-open` is found before
  // the system's. The script appends, so every opened address leaves a line.
  const programs = join(user.home, '..', 'programs');
  await mkdir(programs, { recursive: true });
  await writeFile(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> "${user.home}/opened"\n`, { mode: 0o755 });
  app = await user.start({ PATH: programs + delimiter + process.env.PATH });
}

// `.env` has to exist before the first start. The engine is installed through the window here, and
// the visible textarea marks the end of that.
beforeAll(async () => {
  user = await createUser();
  [first, second] = await Promise.all([startPracticeModel(servers), startPracticeModel(servers)]);
  await mkdir(user.home, { recursive: true });
  await writeFile(join(user.home, '.env'), `QWEN_BASE_URL=${first}\n`);
  await start();
  await press('开始使用');
  await press('安装 Quorvel');
  await shown('textarea').waitFor();
});
afterAll(async () => {
  for (const server of servers) server.kill();
  await user.remove();
});

const shown = (selector: string) => app.page.locator(selector).filter({ visible: true });
const button = (name: string) => app.page.getByRole('button', { name, exact: true });
const press = (name: string) => button(name).click();
const sees = (text: string) => app.page.getByText(text).filter({ visible: true }).first().waitFor();
const editor = () => app.page.locator('#provider-route-editor');
const dialog = () => app.page.getByRole('dialog');
/**
 * `hasText` also matches parts of a text and ignores case, so names used here must not be
 * contained in another row's text.
 */
const row = (name: string) => shown('.model-row').filter({ hasText: name });
const route = () => app.page.evaluate(() => ostrelAPI.getModelConfig());

async function openTab(name: string) {
  await app.page.locator('.foot [aria-haspopup=menu]').last().click();
  await app.page.getByRole('menuitem', { name: '提供商' }).click();
  await app.page.getByRole('tab', { name, exact: true }).click();
}

/**
 * Only for forms that are expected to be accepted: the button 更换 comes back once the editor is
 * finished. Where a complaint is expected, the tests press 完成 directly.
 */
async function done() {
  await button('完成').click();
  await button('更换').waitFor();
}

/**
 * Without `model` the new chat keeps the model it opens with; with it, the first entry in the list
 * that contains the name is taken.
 */
async function sayInNewChat(text: string, model?: string) {
  await app.page.getByRole('navigation').getByRole('button', { name: /^新/ }).first().click();
  if (model) {
    await shown('.model-trigger').click();
    await app.page.locator('.model-list .row', { hasText: model }).first().click();
  }
  await shown('textarea').fill(text);
  await app.page.keyboard.press('Enter');
}

/**
 * `fill` enters what differs between kinds of models, such as an address and key or a chosen
 * provider, after the name and before the model ID.
 */
async function addModel(name: string, model: string, fill: () => Promise<unknown>) {
  await openTab('模型');
  await press('添加模型');
  await dialog().getByLabel('显示名称').fill(name);
  await fill();
  await dialog().getByLabel('模型 ID').fill(model);
  await dialog().getByLabel('显示名称').click();
  // The double click tries to add the model twice. Waiting for the row fails if two rows match, so
  // a duplicate would be noticed.
  await dialog().getByRole('button', { name: '添加模型' }).dblclick();
  await dialog().waitFor({ state: 'detached' });
  await row(name).waitFor();
}

async function deleteModel(name: string) {
  await row(name).getByRole('button', { name: '删除模型' }).click();
  // Row and alert both have a button of this name; without the alert as scope, the click could
  // match more than one.
  await app.page.getByRole('alertdialog').getByRole('button', { name: '删除模型' }).click();
  await row(name).waitFor({ state: 'detached' });
}

test('without a model, the notice that leads to the models outlives the first message', async () => {
  await sayInNewChat('Hello');
  await sees('No model is configured for this profile');
  await sees('暂无可用模型');
});

test('a wrong key is told in plain words and leads back to its field; with the right one the model answers', async () => {
  await openTab('提供商');
  await press('编辑连接');
  await press('Local / Others');
  await editor().getByLabel('基础 URL').fill(first);
  await editor().locator('[name=key]').fill('wrong');
  // The model is left empty on purpose. The text typed after the complaint goes to whatever has
  // the focus, so the test passes only if the complaint moved the focus to the model field.
  await editor().getByRole('combobox').fill('');
  await press('完成');
  await sees('请填写模型');
  await app.page.keyboard.type('practice-locked');
  await done();

  await sayInNewChat('Is it open?');
  await sees('提供商拒绝了这个模型的密钥');
  await press('检查密钥');
  // The field must hold the old key and have it selected as well: typing replaces selected text,
  // but would otherwise be added to "wrong" and give another false key.
  await expect.poll(() => app.page.locator('input:focus').inputValue()).toBe('wrong');
  await app.page.keyboard.type('practice-key');
  await done();
  await sayInNewChat('And now?');
  await sees('This is practice-locked');
});

test('a second server on the same host keeps its own key, and the default moves only with its own row', async () => {
  await addModel('Beside it', 'second-locked', async () => {
    await dialog().getByLabel('基础 URL').fill(second);
    await dialog().locator('[type=password]').fill('practice-key');
  });
  await sayInNewChat('Who is there?', 'Beside it');
  await sees('This is second-locked');
  // After the restart the models and keys can come only from what was stored.
  await app.quit();
  await start();

  // Twin has the default's model ID but the other server's address, and no key is typed for it.
  // Deleting it must touch neither the default nor the key of "Beside it", which shares its
  // address; the next steps check both.
  await addModel('Twin', 'practice-locked', () => dialog().getByLabel('基础 URL').fill(second));
  await deleteModel('Twin');
  await press('Beside it');
  await expect.poll(() => dialog().locator('[type=password]').inputValue()).toBe('practice-key');
  await dialog().getByLabel('模型 ID').fill('other-locked');
  await app.page.keyboard.press('Enter');
  await row('other-locked').waitFor();
  expect(await route()).toMatchObject({ model: 'practice-locked', baseUrl: first });

  await deleteModel('practice-locked');
  expect(await route()).toMatchObject({ provider: `custom:127.0.0.1-${new URL(second).port}`, model: 'other-locked' });
});

test('a sign-in opens the browser, and its provider answers afterwards', async () => {
  await openTab('提供商');
  await press('自带密钥 / 订阅授权');
  await press('登录 — Qwen (OAuth)');
  await sees('登录成功');
  await app.page.keyboard.press('Escape');
  // The comparison covers the whole file, so the browser must have been asked exactly once; the
  // line break comes from `echo`.
  expect(await readFile(join(user.home, 'opened'), 'utf8')).toBe('https://qwen-oauth.example/device\n');
  await addModel('Subscribed', 'qwen-max', () => dialog().getByLabel('提供商').selectOption('qwen-oauth'));
  await sayInNewChat('Signed in?', 'Subscribed');
  await sees('This is qwen-max');
});

test('an own GLM key is found by the route that is chosen for it', async () => {
  await openTab('提供商');
  // The key goes into the card, not into the route's editor. The route chosen below is ready
  // without a second entry only if it finds this key.
  await shown('.card input').and(app.page.getByLabel('GLM')).fill('my-glm-key');
  await press('更换');
  await press('Z.ai / GLM');
  await editor().getByRole('combobox').fill('glm-4.6');
  await done();
  expect(await route()).toMatchObject({ provider: 'custom:zai', model: 'glm-4.6' });
  expect(await app.page.evaluate(() => ostrelAPI.validateChatReadiness())).toEqual({ ok: true });
});

test('a typed address of a service in mainland China leads to that service and its key', async () => {
  await openTab('提供商');
  await press('更换');
  // The general entry is chosen, yet the typed address decides: the route must end up as `kimi`,
  // and the key under that provider's own name in `.env`. No message is sent.
  await press('Local / Others');
  await editor().getByLabel('基础 URL').fill('https://api.moonshot.cn/v1');
  await editor().locator('[name=key]').fill('my-kimi-key');
  await editor().getByRole('combobox').fill('kimi-k2');
  await done();
  await editor().getByText('Kimi', { exact: true }).waitFor();
  expect(await route()).toMatchObject({ provider: 'kimi', baseUrl: 'https://api.moonshot.cn/v1' });
  expect(await readFile(join(user.home, '.env'), 'utf8')).toContain('KIMI_API_KEY=my-kimi-key');
});

test('a side task gets its own model, and a file that is read-only keeps the dialog open', async () => {
  const config = join(user.home, 'config.yaml');
  await openTab('辅助任务');
  await shown('.card .hit').first().click();
  await dialog().getByLabel('提供商').selectOption('custom');
  await dialog().getByLabel('基础 URL').fill(first);
  await dialog().getByLabel('模型', { exact: true }).fill('small');
  // Saving must fail while the owner may only read the file. The second 保存 is pressed without
  // filling anything in again, so the dialog has to keep its entries.
  await chmod(config, 0o400);
  await press('保存');
  await dialog().getByRole('alert').getByText('只读').waitFor();
  await chmod(config, 0o600);
  await press('保存');
  await sees('127.0.0.1 · small');
  // The repeated group passes over lines indented by four spaces only, so `model` must belong to
  // `web_extract` itself and not to a later section.
  expect(await readFile(config, 'utf8')).toMatch(/web_extract:\n(?: {4}.*\n)* {4}model: "?small/);
});
