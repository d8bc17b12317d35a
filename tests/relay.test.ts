import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import { engineProcessesIn } from './machine.ts';
import { canGoOnline, createOnlineUser, type OnlineUser, signIn } from './online.ts';

describe.skipIf(!canGoOnline)('the relay', () => {
  let user: OnlineUser;
  afterAll(() => user?.remove());

  test('answers who has signed in and has no key, and its token goes with the login', {
    timeout: 120_000,
  }, async () => {
    user = await createOnlineUser({ practiceModel: false });
    const { records } = user.cloud;
    const { page } = await user.start();
    await signIn(page, '13800000001');
    await page.locator('.login-gate').waitFor({ state: 'detached' });
    const accountId = records.accounts[0]?.accountId ?? '';
    records.orders.push({ id: 'paid', accountId, amountFen: 100, createdAt: 0, expiresAt: 0, paid: true });

    await page.getByRole('textbox').fill('Hello');
    await page.keyboard.press('Enter');
    await page.getByText('the practice model that comes with').first().waitFor();
    expect(records.usage[0]).toMatchObject({ accountId });

    const [token = ''] = Object.keys(records.relayTokens);
    for (const file of ['config.yaml', '.env', 'desktop-relay-token.bin']) {
      expect(readFileSync(join(user.home, file), 'latin1')).not.toContain(token);
    }
    const holders = () =>
      engineProcessesIn(user.home).filter(({ pid }) => readFileSync(`/proc/${pid}/environ`, 'latin1').includes(token));
    expect(holders()).not.toEqual([]);
    await page.evaluate(() => void ostrelAPI.authLogout());
    await user.relaunched(page);
    expect(holders()).toEqual([]);
  });
});
