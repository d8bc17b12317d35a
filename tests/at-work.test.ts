import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Application, createUser } from './application.ts';
import { engineProcessesIn } from './machine.ts';
import { onWindows } from './on-windows.ts';
import { startPracticeModel } from './practice-model.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
const servers: ChildProcess[] = [];
let [first, second] = ['', ''];

beforeAll(async () => {
  user = await createUser();
  [first, second] = await Promise.all([startPracticeModel(servers), startPracticeModel(servers)]);
  await mkdir(join(user.home, 'profiles/work'), { recursive: true });
  const model = `model: {provider: custom, default: practice, base_url: "${first}"}\n`;
  await writeFile(join(user.home, 'config.yaml'), model);
  await writeFile(join(user.home, 'profiles/work/config.yaml'), model);
  app = await user.start();
  await app.page.getByRole('button', { name: '开始使用' }).click();
  await app.page.getByRole('button', { name: '安装 Quorvel' }).click();
  await app.page.getByRole('navigation').waitFor();
});
afterAll(async () => {
  for (const server of servers) server.kill();
  await user.remove();
});
beforeEach(() => app.page.evaluate(() => ostrelAPI.startGateway()));

const gateways = () =>
  engineProcessesIn(user.home)
    .filter(({ command }) => command.endsWith(' gateway'))
    .map(({ pid }) => pid);
const shown = (page: Page, selector: string) => page.locator(selector).filter({ visible: true });
const COUNTED = (to: number) => Array.from({ length: to }, (_, index) => index + 1).join(' ');

/** A reply of the gateway, which takes so many seconds. */
async function reply(seconds: number): Promise<string> {
  const { API_SERVER_KEY: key } = await app.page.evaluate(() => ostrelAPI.getEnv());
  const answer = await fetch(`http://127.0.0.1:${user.apiPort}/v1/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${key}` },
    body: JSON.stringify({ messages: [{ role: 'user', content: `!slow:${seconds}` }] }),
  });
  return [...(await answer.text()).matchAll(/"content": "([^"]*)/g)].map(([, word]) => word).join('');
}

test('a reply of the gateway ends whole, whatever is saved meanwhile, and all of it is in force afterwards', async () => {
  const { page } = app;
  const [before] = gateways();
  const replied = reply(12);
  await wait(1500);
  const began = Date.now();
  expect(await page.evaluate(() => ostrelAPI.setEnv('GROQ_API_KEY', 'saved-meanwhile'))).toBe(true);
  await page.evaluate(() => ostrelAPI.setAuxiliaryTask('vision', { provider: 'auto', model: '', baseUrl: '' }));
  await page.evaluate(() => ostrelAPI.updateMessagingPlatform('telegram', { env: { TELEGRAM_ALLOWED_USERS: '1' } }));
  const outcome = await page.evaluate(
    (address) => ostrelAPI.setModelConfigDetailed('custom', 'other', address),
    second,
  );
  expect(outcome).toMatchObject({ ok: true });
  expect(Date.now() - began).toBeLessThan(9000); // nobody waits for a reply, or for a job of an hour
  expect(gateways()).toEqual([before]);
  // The page of the messengers says that the earlier settings still hold.
  expect(await page.evaluate(() => ostrelAPI.getMessagingPlatforms())).toMatchObject({ isSavedForLater: true });

  expect(await replied).toContain(COUNTED(12));
  await expect.poll(gateways).not.toContain(before);
  await expect.poll(gateways).toHaveLength(1);
  if (!onWindows) expect(await readFile(`/proc/${gateways()[0]}/environ`, 'utf8')).toContain('saved-meanwhile');
});

test('a server without a key becomes the default only once the gateway at work knows that it gets none', async () => {
  const { page } = app;
  const replied = reply(8);
  await wait(1000);
  const provider = await page.evaluate(
    (baseUrl) => ostrelAPI.bindPersonalProvider({ provider: 'keyless', baseUrl, model: 'bare' }),
    second,
  );
  const chosen = page.evaluate(
    ([to = '', at = '']) => ostrelAPI.setModelConfigDetailed(to, 'bare', at),
    [provider ?? '', second],
  );
  await wait(3000);
  expect(await readFile(join(user.home, 'config.yaml'), 'utf8')).not.toContain('default: bare');
  expect(await replied).toContain(COUNTED(8));
  expect(await chosen).toMatchObject({ ok: true });
});

test('another name restarts no gateway; a default that still waits gives way to one that is chosen later', async () => {
  const { page } = app;
  const [before] = gateways();
  const replied = reply(8);
  await wait(1000);
  const bind = (key?: string) =>
    page.evaluate(
      ([baseUrl = '', typed]) =>
        ostrelAPI.bindPersonalProvider({ provider: 'keyless', baseUrl, model: 'bare', key: typed }),
      [second, key],
    );
  const choose = (provider: string, model: string) =>
    page.evaluate(
      ([to = '', id = '', at = '']) => ostrelAPI.setModelConfigDetailed(to, id, at),
      [provider, model, second],
    );
  const provider = (await bind()) ?? '';
  expect(await page.evaluate(() => ostrelAPI.isEngineRenewalWaiting())).toBe(false);
  await bind(`typed-${Date.now()}`);
  const waiting = choose(provider, 'early');
  await wait(500);
  expect(await choose('custom', 'late')).toMatchObject({ ok: true });
  expect(gateways()).toEqual([before]);
  expect(await replied).toContain(COUNTED(8));
  expect(await waiting).toMatchObject({ code: 'given-way' });
  expect(await readFile(join(user.home, 'config.yaml'), 'utf8')).toMatch(/default: "?late/);
});

test('a chat whose model needs a new key waits for another chat’s answer, and says so, until it is stopped', async () => {
  const { page } = app;
  const say = async (text: string) => {
    await shown(page, 'textarea').fill(text);
    await page.keyboard.press('Enter');
  };
  await say('!slow:14');
  await expect.poll(() => shown(page, '.chat').innerText()).toContain('1 2');
  await page.evaluate(async (baseUrl) => {
    const provider = await ostrelAPI.bindPersonalProvider({
      provider: 'late',
      baseUrl,
      model: 'late',
      key: 'late-key',
    });
    await ostrelAPI.addModel('Late', provider ?? '', 'late', baseUrl);
  }, second);
  await page.keyboard.press('Control+n');
  await shown(page, '.model-trigger').click();
  await page.locator('.model-list .row', { hasText: 'Late' }).first().click();
  await say('Who are you?');
  const line = page.getByText('等其他回答或后台任务结束后发出');
  await line.waitFor();
  await page.getByRole('button', { name: '停止' }).click();
  await line.waitFor({ state: 'detached' });
  await say('And now?');
  await line.waitFor();
  await page.getByRole('main').getByText('This is late, the').filter({ visible: true }).waitFor();
  await page.getByRole('tab').first().click();
  expect(await shown(page, '.chat').innerText()).toContain(COUNTED(14));
});

test('whoever is shut out of a messenger gives a gateway at work no more orders, once the user has agreed', async () => {
  const save = (users: string, enabled: boolean, endsWork: boolean) =>
    app.page.evaluate(
      ([users, enabled, endsWork]) => {
        const env = { TELEGRAM_BOT_TOKEN: 'x', TELEGRAM_ALLOWED_USERS: users };
        return ostrelAPI.updateMessagingPlatform('telegram', { env, enabled }, 'default', endsWork);
      },
      [users, enabled, endsWork] as const,
    );
  const renewed = (before: number[]) =>
    expect.poll(() => gateways().filter((pid) => !before.includes(pid))).toHaveLength(1);
  const state = async () => (await app.page.evaluate(() => ostrelAPI.getMessagingPlatforms())).platforms[0]?.state;
  let before = gateways();
  await save('li,ben', true, false);
  for (const staysOn of [true, false]) {
    await renewed(before);
    await expect.poll(state).toBe('connected');
    before = gateways();
    const cutOff = reply(60).catch(() => 'cut off');
    await wait(1500);
    await expect(save('ben', staysOn, false)).rejects.toThrow('gateway-at-work');
    expect(gateways()).toEqual(before);
    await save('ben', staysOn, true);
    expect(await cutOff).not.toContain(COUNTED(60));
  }
  await renewed(before);
});

test('a gateway that its user has stopped stays stopped, whoever wants it', async () => {
  expect(await app.page.evaluate(() => ostrelAPI.stopGateway())).toBe(true);
  await app.page.evaluate(() => ostrelAPI.setEnv('GROQ_API_KEY', 'again'));
  await app.page.evaluate(() =>
    ostrelAPI.updateMessagingPlatform('telegram', { env: { TELEGRAM_ALLOWED_USERS: '2' } }),
  );
  for (const name of ['work', 'default']) await app.page.evaluate((to) => ostrelAPI.setActiveProfile(to), name);
  await app.page.evaluate(() => ostrelAPI.stopGateway('work'));
  await app.quit();
  app = await user.start();
  await app.page.getByRole('navigation').waitFor();
  await wait(4000);
  expect(gateways()).toEqual([]);
  expect(await app.page.evaluate(() => ostrelAPI.startGateway())).toMatchObject({ success: true });
});

test('a gateway that failed to come back on new settings does so once they are mended', async () => {
  const save = (value: string) => app.page.evaluate((it) => ostrelAPI.setEnv('GROQ_API_KEY', it), value);
  const file = join(user.home, '.env');
  const before = await readFile(file, 'utf8');
  await writeFile(file, `${before}\nOSTREL_STANDIN=gateway:exit=3\n`);
  expect([await save('one'), gateways()]).toEqual([false, []]);
  await writeFile(file, before);
  expect(await save('two')).toBe(true);
  await expect.poll(gateways).toHaveLength(1);
});

test('Quorvel killed in the middle of a change: the gateway runs again, on what was saved', async () => {
  for (const [index, moment] of [200, 700, 1500, 2500].entries()) {
    const model = `killed-${index}`;
    void app.page
      .evaluate(
        ([to = '', at = '']) => ostrelAPI.setModelConfigDetailed('custom', to, at),
        [model, index % 2 ? first : second],
      )
      .catch(() => {});
    await wait(moment);
    app.process.kill('SIGKILL');
    await once(app.process, 'exit');
    app = await user.start();
    await expect.poll(gateways).toHaveLength(1);
    await expect.poll(() => app.page.evaluate(() => ostrelAPI.gatewayStatus())).toBe(true);
  }
});

test('quitting stops no gateway for a renewal; the next opening renews it', async () => {
  await app.page.evaluate(() => ostrelAPI.startGateway('work'));
  const before = gateways();
  expect(before).toHaveLength(2);
  await app.page.evaluate(() => {
    for (const name of ['default', 'work'])
      void ostrelAPI.updateMessagingPlatform('telegram', { env: { TELEGRAM_ALLOWED_USERS: '3' } }, name);
  });
  await app.quit();
  expect(gateways()).toHaveLength(2);
  expect(gateways().some((pid) => before.includes(pid))).toBe(true);
  app = await user.start();
  await expect.poll(() => gateways().filter((pid) => !before.includes(pid))).toHaveLength(2);
});

test('gateways that went down with the computer, while an engine elsewhere was connected, come back with this one', async () => {
  await app.page.evaluate(() => ostrelAPI.setConnectionConfig('remote', 'http://127.0.0.1:9', 'key'));
  await app.quit();
  for (const pid of gateways()) process.kill(pid, 'SIGKILL');
  app = await user.start();
  await wait(4000);
  expect(gateways()).toEqual([]);
  await app.page.evaluate(() => ostrelAPI.setConnectionConfig('local', '', ''));
  await expect.poll(gateways).toHaveLength(2);
});

test('Quorvel killed while it deletes an agent: as long as the agent is there, its gateway runs again', async () => {
  await app.page.evaluate(() => ostrelAPI.startGateway('work'));
  expect(gateways()).toHaveLength(2);
  void app.page.evaluate(() => ostrelAPI.deleteProfile('work')).catch(() => {});
  await expect.poll(gateways, { interval: 5 }).toHaveLength(1);
  app.process.kill('SIGKILL');
  await once(app.process, 'exit');
  app = await user.start();
  const isThere = (await app.page.evaluate(() => ostrelAPI.listProfiles())).some(({ id }) => id === 'work');
  await expect.poll(gateways).toHaveLength(isThere ? 2 : 1);
});
