/*
 * Checks how the application reaches a model through the relay of an account, against a practice
 * cloud whose records and faults the tests change while it runs. `records` holds accounts, orders,
 * usage, the catalog and the relay tokens; `trials` delays, cuts or replaces the service's
 * replies. The tests act in the window, then compare what the service recorded with what the
 * engine processes were given. Each test creates its own user and cloud, so nothing is carried
 * over between them.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { describe, expect, onTestFinished, test } from 'vitest';
import { RELAY_TOKEN_PLACEHOLDER } from '../src/main/cloud/index.ts';
import { endProcessesIn, engineProcessesIn, enginesGiven } from './machine.ts';
import { canGoOnline, createOnlineUser, type OnlineUser, openAccount, signIn } from './online.ts';

describe.skipIf(!canGoOnline)('the relay', () => {
  /** Answers the model that the relay was asked for. */
  async function ask(user: OnlineUser, page: Page): Promise<string | undefined> {
    // `usage` is the cloud's live array. The entry at the old length is the first one added by
    // this question: with two entries before, it is `usage[2]`.
    const { usage } = user.cloud.records;
    const before = usage.length;
    await page.getByRole('textbox').fill('Hello');
    await page.locator('button[aria-label="发送"]:enabled').click();
    await expect.poll(() => usage.length).toBeGreaterThan(before);
    // Answers share this phrase, so the last occurrence is the one to wait for.
    await page.getByRole('main').getByText('the practice model that comes with').last().waitFor();
    return usage[before]?.model;
  }

  test('answers who has signed in and has no key, follows its flag and its catalog, and ends with the login', async () => {
    const user = await createOnlineUser({ engine: false, practiceModel: false });
    onTestFinished(user.remove);
    const { records } = user.cloud;
    let app = await user.start();
    // Replaces `app`, so later steps must use the page that is returned; the earlier one belongs
    // to the application that has quit.
    async function restart(): Promise<Page> {
      await app.quit();
      app = await user.start();
      await app.page
        .getByRole('button', { name: /^新建聊天/ })
        .first()
        .click();
      return app.page;
    }

    let { page } = app;
    await page.getByRole('button', { name: '开始使用' }).click();
    await page.getByRole('button', { name: '安装 Quorvel' }).click();
    await signIn(page, '13800000001');
    await page.getByText('余额已用尽').waitFor();
    const accountId = records.accounts[0]?.accountId ?? '';
    // Writes a paid order straight into the service's records. The focus event then makes the
    // window ask again, and 100 fen appear as ¥1.00.
    records.orders.push({ id: 'paid', accountId, amountFen: 100, createdAt: 0, expiresAt: 0, paid: true });
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await page.getByText('余额仅剩 ¥1.00').waitFor();
    expect(await ask(user, page)).toBe('deepseek-v4-flash');

    await openAccount(page);
    await page.getByRole('button', { name: '账单记录', exact: true }).click();
    await page.getByRole('tab', { name: '消费明细' }).click();
    await page.getByText('¥0.001234').first().waitFor();

    // The flag is changed at the service and takes effect here after a restart: without the relay
    // the chat reports the missing key.
    records.relay = 'off';
    page = await restart();
    await page.getByText('缺少 DEEPSEEK_API_KEY').waitFor();

    records.relay = 'on';
    page = await restart();
    expect(await ask(user, page)).toBe('deepseek-v4-flash');

    // One that comes back with the opening works at once, and has the token, however slow the service is.
    await page.evaluate(() => ostrelAPI.startGateway());
    await app.quit();
    // Whatever engine outlived the window is ended too, so that the gateway found below was
    // started by the next opening, with the service slowed down.
    await endProcessesIn(user.home);
    user.cloud.trials.add({ request: '*', delayMs: 300, always: true });
    app = await user.start();
    // The gateway must be seen running first. Without it, the empty list on the next line would
    // prove nothing.
    await expect.poll(() => engineProcessesIn(user.home).some(({ command }) => / gateway$/.test(command))).toBe(true);
    expect(enginesGiven(RELAY_TOKEN_PLACEHOLDER, user.home)).toEqual([]);
    user.cloud.trials.clear();

    // The model used so far is retired and disabled, and `glm-5` becomes the default among the
    // others. The next question has to follow the catalog.
    const [first, ...others] = records.catalog.models;
    records.catalog.models = [
      { ...first, isDefault: false, retired: true, disabled: true },
      ...others.map((row) => ({ ...row, isDefault: row.model === 'glm-5' })),
    ];
    page = await restart();
    expect(await ask(user, page)).toBe('glm-5');

    const [token = ''] = Object.keys(records.relayTokens);
    // Read as latin1, where each byte becomes one character, so the binary file can be searched
    // for the token like the text files.
    for (const file of ['config.yaml', '.env', 'desktop-relay-token.bin']) {
      expect(readFileSync(join(user.home, file), 'latin1')).not.toContain(token);
    }
    // Checked before the logout as well: that nobody holds the token afterwards means something
    // only if somebody held it before.
    const holders = () => enginesGiven(token, user.home);
    expect(holders()).not.toEqual([]);
    // `void` keeps the evaluation from waiting for the logout, during which the application
    // relaunches and this page goes away.
    await page.evaluate(() => void ostrelAPI.authLogout());
    await user.relaunched(page);
    expect(holders()).toEqual([]);
  });

  test('gives a new agent the catalog’s model, and another token for one that has ended', async () => {
    const user = await createOnlineUser({ practiceModel: false });
    onTestFinished(user.remove);
    const { page } = await user.start();
    await signIn(page, '13800000001');
    await page.locator('.login-gate').waitFor({ state: 'detached' });
    const { accounts, orders } = user.cloud.records;
    const accountId = accounts[0]?.accountId ?? '';
    orders.push({ id: 'paid', accountId, amountFen: 100, createdAt: 0, expiresAt: 0, paid: true });

    await page.getByRole('button', { name: /^管理/ }).click();
    await page.getByRole('menuitem', { name: '管理档案' }).click();
    await page.getByRole('button', { name: '新建档案' }).click();
    await page.getByLabel('名称', { exact: true }).fill('fresh');
    await page.getByRole('checkbox').uncheck();
    await page.getByRole('button', { name: '创建', exact: true }).click();
    // The exact match inside the row keeps the click on the new profile, whatever other rows
    // contain.
    const row = page.getByRole('row').filter({ has: page.getByText('fresh', { exact: true }) });
    await row.getByRole('button', { name: '聊天' }).click();
    expect(await ask(user, page)).toBe('deepseek-v4-flash');

    const { records, trials } = user.cloud;
    const holders = (token = '') => enginesGiven(token, user.home);
    // Makes the service forget its tokens, sends a message and waits for a fresh notice. The
    // notices are counted beforehand because the same advice may already be in the chat: with one
    // there, `nth(1)` is the second.
    async function endToken(advice: string): Promise<void> {
      records.relayTokens = {};
      const shown = page.getByRole('main').getByText(advice);
      const before = await shown.count();
      await page.getByRole('textbox').fill('Hello again');
      await page.keyboard.press('Enter');
      await shown.nth(before).waitFor();
    }
    await page.evaluate(() => ostrelAPI.startGateway('fresh'));
    // The token and the number of engines that hold it are noted before it ends. Afterwards no
    // engine may have the old one, and as many must have the new one.
    const [ended] = Object.keys(records.relayTokens);
    const before = holders(ended);
    await endToken('请重新发送这条消息');
    expect(await ask(user, page)).toBe('deepseek-v4-flash');
    await expect.poll(() => holders(ended)).toEqual([]);
    await expect.poll(() => holders(Object.keys(records.relayTokens)[0])).toHaveLength(before.length);

    // What is sent before the new one is there waits for it.
    trials.add({ request: 'POST /tokens', delayMs: 2000 });
    await endToken('正在获取新的凭据');
    // Sent while the request for a token is held up for two seconds. The words must still come
    // through, without being sent again.
    await page.getByRole('textbox').fill('Sent meanwhile');
    await page.keyboard.press('Enter');
    await page.locator('.prose:visible').getByText('Sent meanwhile').waitFor();

    // With the connection cut at each request for a token, the chat names the account service as
    // the cause. Once the trials are cleared, the next ended token is replaced as usual.
    trials.add({ request: 'POST /tokens', line: 'cut', always: true });
    await endToken('账号服务没有响应');
    trials.clear();
    await endToken('请重新发送这条消息');
    expect(await ask(user, page)).toBe('deepseek-v4-flash');

    const [token] = Object.keys(records.relayTokens);
    // The service now keeps handing out the very token that `endToken` makes it forget. A new
    // request can't help then, so the chat has to ask for a new login.
    trials.add({ request: 'POST /tokens', status: 200, body: { token, attributed: true }, always: true });
    await endToken('请重新登录');
  });
});
