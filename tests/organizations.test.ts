import type { Page } from 'playwright-core';
import { describe, expect, onTestFinished, test } from 'vitest';
import { invite } from '../peers/cloud/org-records.ts';
import { enginesGiven } from './machine.ts';
import { canGoOnline, createOnlineUser, openAccount, signIn } from './online.ts';

const PHONE = '13800000001';
const ANSWER = 'the practice model that comes with';

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

async function ask(page: Page, question: string, expected: string): Promise<void> {
  await page.getByRole('textbox').fill(question);
  await page.keyboard.press('Enter');
  await page.getByText(expected).first().waitFor();
}

describe.skipIf(!canGoOnline)('an organisation', () => {
  test('invites, pays for its member, says why it stops, and is left without its token', async () => {
    const user = await createOnlineUser({ practiceModel: false });
    onTestFinished(user.remove);
    const { records } = user.cloud;
    const { org } = invite(records, PHONE, '云帆科技');
    let { page } = await user.start();
    await signIn(page, PHONE);
    await page.getByRole('region', { name: '选择工作身份' }).waitFor();
    await press(page, '接受云帆科技邀请');
    await page.locator('.identities :is(.row, h3):focus').waitFor();
    await press(page, '切换到云帆科技');
    page = await user.relaunched(page);

    await page.getByRole('button', { name: '当前工作身份：云帆科技' }).waitFor();
    await ask(page, 'Hello', ANSWER);
    expect(records.orgUsage[0]).toMatchObject({ orgId: org.id, accountId: records.accounts[0]?.accountId });
    expect(records.usage).toEqual([]);
    expect(user.pointer()).toMatchObject({ kind: 'org', orgId: org.id });
    expect(enginesGiven('qv-org-rt1-', user.home)).not.toEqual([]);
    expect(enginesGiven('sk-relay-', user.home)).toEqual([]);

    org.microYuan = 0;
    await ask(page, 'And now?', '组织余额不足，请联系组织管理员。');
    org.closed = true;
    await ask(page, 'Still?', '组织使用资格不可用：组织已关闭，请联系组织管理员。');
    const identity = () => page.evaluate(() => ostrelAPI.orgCurrent());
    await expect.poll(identity).toMatchObject({ switchBlocked: false });
    await openAccount(page);
    await page.getByText('组织已关闭。请联系组织管理员；你也可以主动切回个人身份。').waitFor();

    await press(page, '切回个人');
    page = await user.relaunched(page);
    await page.locator('.sidebar-account').getByText('¥0.00').waitFor();
    expect(user.pointer().root).toBe(user.home);
    expect(enginesGiven('qv-org-rt1-', user.home)).toEqual([]);
    expect(await page.evaluate(() => ostrelAPI.orgIdentityPickStatus())).toEqual({ ok: true });
    expect(await page.evaluate(() => ostrelAPI.listCachedSessions(10, 0))).toEqual([]);
  });
});
