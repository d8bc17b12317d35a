import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { OWNER_FILE, SESSION_FILE_NAME } from '../src/main/roots/index.ts';
import { engineProcessesIn } from './machine.ts';
import { onWindows } from './on-windows.ts';
import { canGoOnline, createOnlineUser, NO_KEYRING, type OnlineUser, openAccount, signIn } from './online.ts';

const [ANN, BOB] = ['13800000001', '13900000002'];
const SECRET = 'Ann’s own matter';
const GUEST_STAYS = '未登录时的对话和设置会留在这里';

describe.skipIf(!canGoOnline)('accounts', () => {
  let user: OnlineUser;
  let page: Page;
  beforeAll(async () => {
    user = await createOnlineUser();
  });
  afterAll(() => user.remove());

  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const field = () => page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
  const rootKind = async () => (await page.evaluate(() => ostrelAPI.dataRootStatus())).kind;
  const chats = async () => JSON.stringify(await page.evaluate(() => ostrelAPI.listSessions(50, 0)));
  const running = () => engineProcessesIn(user.home).map(({ pid }) => pid);

  /** Whatever ran under the root that `leave` leaves is gone when the next one shows. */
  async function through(leave: () => Promise<unknown>): Promise<void> {
    const before = running();
    await leave();
    page = await user.relaunched(page);
    expect(running().filter((pid) => before.includes(pid))).toEqual([]);
  }

  test('the first phone makes the fresh root its own, and signing out closes it', async () => {
    ({ page } = await user.start());
    await signIn(page, ANN, '000000');
    await page.getByText('验证码错误').waitFor();
    expect(await page.getByText(GUEST_STAYS).count()).toBe(0);
    await signIn(page, ANN);
    await page.locator('.login-gate').waitFor({ state: 'detached' });
    expect(user.pointer()).toMatchObject({ kind: 'account', root: user.home });

    await page.getByRole('textbox').fill(`${SECRET} !tool`);
    await page.keyboard.press('Enter');
    await page.getByRole('main').getByText('The file has two lines').waitFor();
    await page.evaluate(() => ostrelAPI.startGateway());
    expect(running().length).toBeGreaterThan(1);

    // Without a network one is still signed in, and is not asked for a code.
    user.cloud.trials.add({ request: '*', line: 'cut', always: true });
    await openAccount(page);
    await page.getByText('无法加载账户状态').waitFor();
    user.cloud.trials.clear();
    await page.getByRole('dialog').getByRole('button', { name: '重试' }).click();
    await page.getByText('138****0001').waitFor();

    await button('退出登录').click();
    await through(() => page.getByRole('alertdialog').getByRole('button', { name: '退出登录' }).click());
    expect(await rootKind()).toBe('guest');
    await page.getByText(GUEST_STAYS).waitFor();
    expect(await chats()).toBe('[]');
    expect(user.cloud.records.sessions).toEqual({});
  });

  test('a second phone gets an empty root, and can delete its account', async () => {
    await through(() => signIn(page, BOB));
    expect(user.pointer().root).toBe(join(user.accounts, 'a1002'));
    expect(await chats()).toBe('[]');
    await expect.poll(() => user.cloud.records.accounts[1]?.installs).toHaveLength(1);

    await openAccount(page);
    for (const name of ['注销账号', '继续注销', '我已了解,继续']) await button(name).click();
    await page.getByRole('alertdialog').getByRole('textbox').fill('注销');
    await through(() => button('确认注销(不可恢复)').click());
    expect(await rootKind()).toBe('guest');
    expect(await page.evaluate((phone) => ostrelAPI.authVerify(phone, '123456'), BOB)).toMatchObject({
      error: 'account-deleted',
    });
  });

  test('the first phone finds its chats again, though the owner file was damaged meanwhile', async () => {
    writeFileSync(join(user.home, OWNER_FILE), '{"v":1,"ki');
    await button('跳过').click();
    await field().fill('Typed before the sign-in');
    await openAccount(page);
    await through(() => signIn(page, ANN));
    await page.getByRole('navigation').getByText(SECRET).waitFor();
    await expect.poll(() => field().inputValue()).toBe('Typed before the sign-in');
    await field().fill('');
    expect(readdirSync(user.home).filter((name) => name.startsWith(`${OWNER_FILE}.damaged-`))).toHaveLength(1);
  });

  test('a login that ends takes nothing from under one’s hands; what was typed comes back with its account alone', async () => {
    await field().fill('Count !slow:8');
    await page.keyboard.press('Enter');
    await page.locator('.prose:visible').getByText('1 2').waitFor();
    await field().fill('Half a thought');
    user.cloud.trials.add({ request: 'GET /auth/me', delayMs: 500 });
    user.cloud.records.sessions = {};
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await page.locator('.sidebar-account').getByText('重新登录').waitFor();
    expect(await page.evaluate((phone) => ostrelAPI.authVerify(phone, '123456'), ANN)).toMatchObject({
      error: 'chat-at-work',
    });
    await page.locator('.prose:visible').getByText('1 2 3 4 5 6 7 8').waitFor();
    await wait(3000);
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await openAccount(page);
    await through(() => page.getByRole('dialog').getByRole('button', { name: '重新登录' }).click());
    await page.getByText('账号服务已结束你的登录').waitFor();
    expect(await page.evaluate(() => ostrelAPI.keptDrafts())).toEqual([]);
    await through(() => signIn(page, ANN));
    await expect.poll(() => field().inputValue()).toBe('Half a thought');
    await field().fill('');
  });

  // Windows' keyring can't be taken away from an application.
  test.skipIf(onWindows)(
    'without its keyring the root stays locked; with a damaged login a new code opens it',
    async () => {
      await user.stop();
      ({ page } = await user.start(NO_KEYRING));
      await button('重新验证账号身份').click();
      await expect(chats()).rejects.toThrow('root-locked');
      await signIn(page, ANN);
      await page.getByText('系统钥匙串不可用').waitFor();
      expect(existsSync(join(user.home, SESSION_FILE_NAME))).toBe(true);

      await user.stop();
      writeFileSync(join(user.home, SESSION_FILE_NAME), '');
      rmSync(user.pointerFile);
      ({ page } = await user.start());
      await button('重新验证账号身份').click();
      await through(() => signIn(page, ANN));
      await page.getByRole('navigation').getByText(SECRET).waitFor();

      const log = readFileSync(join(user.home, 'logs/desktop.log'), 'utf8');
      expect(log).toContain('[auth] request failed:');
      expect(log).not.toMatch(new RegExp(`${ANN}|\\b123456\\b|session-[0-9a-f]{8}-`));
    },
  );
});
