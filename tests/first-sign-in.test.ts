import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { Trial } from '../peers/cloud/trials.ts';
import { dist } from '../scripts/build.ts';
import { canGoOnline, createOnlineUser, type OnlineUser, openAccount, signIn } from './online.ts';

const [ANN, BOB] = ['13800000001', '13900000002'];
const CHINESE = /[\u4e00-\u9fff]/;

describe.skipIf(!canGoOnline)('a first sign-in', () => {
  let user: OnlineUser;
  let page: Page;
  beforeEach(async () => {
    user = await createOnlineUser({ practiceModel: false });
    ({ page } = await user.start());
  });
  afterEach(() => user.remove());

  test.each<[string, Omit<Trial, 'request'>]>([
    ['is silent', { line: 'silent' }],
    ['is cut off', { line: 'cut' }],
    ['isn’t ready', { status: 409, body: { error: 'handle-not-ready' } }],
  ])('stands while the token service %s, and the first message is answered once it is well', async (_, trial) => {
    for (const request of ['POST /auth/bindings', 'POST /tokens'])
      user.cloud.trials.add({ request, ...trial, always: true });
    await signIn(page, ANN);
    await page.locator('.login-gate').waitFor({ state: 'detached' });
    expect(user.pointer()).toMatchObject({ kind: 'account', root: user.home });

    user.cloud.trials.clear();
    const { records } = user.cloud;
    const accountId = records.accounts[0]?.accountId ?? '';
    records.orders.push({ id: 'paid', accountId, amountFen: 100, createdAt: 0, expiresAt: 0, paid: true });
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await page.getByRole('textbox').fill('Hello');
    await page.locator('button[aria-label="发送"]:enabled').click();
    await page.getByRole('main').getByText('the practice model that comes with').waitFor();
  });

  test('that gets a token of nobody’s says so in the form after the restart', async () => {
    user.cloud.trials.add({ request: 'POST /tokens', body: { token: 'sk-relay-1', attributed: false }, always: true });
    await signIn(page, ANN);
    page = await user.relaunched(page);
    await page.locator('form.sign-in').getByText('模型服务未接受此次登录').waitFor();
  });

  test('keeps the language that was chosen before it, for each account; the offline edition says what it can’t open', async () => {
    const texts = () =>
      page.evaluate(async () => JSON.stringify([await ostrelAPI.getToolsets(), await ostrelAPI.getConfigHealth()]));
    await page.locator('.login-gate').getByRole('combobox').selectOption('en');
    await page.getByText('Phone number', { exact: true }).waitFor();
    await signIn(page, ANN);
    await page.locator('.login-gate').waitFor({ state: 'detached' });
    expect(await texts()).not.toMatch(CHINESE);

    await openAccount(page);
    await page.getByRole('button', { name: 'Sign out', exact: true }).click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click();
    page = await user.relaunched(page);
    await page.getByText('Phone number', { exact: true }).waitFor();
    expect(await texts()).not.toMatch(CHINESE);
    await signIn(page, BOB);
    page = await user.relaunched(page);
    await page.getByRole('navigation').waitFor();
    expect(await texts()).not.toMatch(CHINESE);

    await page.evaluate(() => void ostrelAPI.authLogout());
    page = await user.relaunched(page);
    await page.getByText('Phone number', { exact: true }).waitFor();
    await user.stop();
    ({ page } = await user.start({ QUORVEL_APPLICATION: join(dist, 'offline') }));
    await page.getByText('Conversations of an account are stored on this computer').waitFor();
  });
});
