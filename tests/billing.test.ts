/*
 * Plays a customer who tops up an account by WeChat code, against a local cloud whose records and
 * answers the tests can change. A code is read from the pixels of the picture on screen and paid
 * by a request to the local proxy; the balance and the bills must then follow. Forced answers keep
 * a cancellation pending, which shows how the application treats an order that was given up but
 * can still be paid. The second test kills the processes between these steps to see what survives
 * on disk.
 */
import type { Page } from 'playwright-core';
import decodeQR from 'qr/decode.js';
import { describe, expect, onTestFinished, test } from 'vitest';
import { canGoOnline, createOnlineUser, openAccount, signIn } from './online.ts';

/** What a phone's camera would read. */
async function scan(page: Page): Promise<string> {
  // The pixels are spread into a plain array because the result has to be serialised on its way
  // out of the page. They become bytes again before decoding. One size serves for both sides, as
  // the code is square.
  const { size, data } = await page.getByAltText('微信支付二维码').evaluate(async (picture: HTMLImageElement) => {
    await picture.decode();
    const size = picture.naturalWidth;
    const canvas = new OffscreenCanvas(size, size).getContext('2d');
    canvas?.drawImage(picture, 0, 0);
    return { size, data: [...(canvas?.getImageData(0, 0, size, size).data ?? [])] };
  });
  return decodeQR({ width: size, height: size, data: Uint8Array.from(data) });
}

describe.skipIf(!canGoOnline)('money', () => {
  test('is paid in by a scanned code, and stands in the bills', async () => {
    const user = await createOnlineUser();
    onTestFinished(user.remove);
    const { records, trials, proxy } = user.cloud;
    // Puts the cloud's clock one hour back. The countdown awaited below must still begin near five
    // minutes, so it may not simply compare the cloud's times with the local clock.
    records.clockShiftMs = -3_600_000;
    records.numbersAsOrderIds = true;
    const { page } = await user.start();
    await signIn(page, '13800000001');
    await page.locator('.login-gate').waitFor({ state: 'detached' });
    await page.locator('.sidebar-account').getByText('¥0.00').waitFor();
    await openAccount(page);
    const pane = page.getByRole('dialog');
    // Takes the last match, since the same label can also stand on a control further up in the
    // page.
    const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
    const order = async (amount: string) => {
      await pane.getByRole('button', { name: '充值', exact: true }).click();
      await pane.getByRole('checkbox').check();
      await press(amount);
    };

    // Only the path of the scanned address is used, and it is requested from the local proxy, so
    // no payment leaves the machine.
    const pay = async (code: string) => {
      const { port } = proxy.address() as { port: number };
      expect((await fetch(`http://127.0.0.1:${port}${new URL(code).pathname}`)).status).toBe(200);
    };

    await order('¥50');
    await pane.getByText(/二维码 (5:00|4:\d\d) 后过期/).waitFor();
    await pay(await scan(page));
    await page.locator('.sidebar-account').getByText('¥50.00').waitFor();

    await order('¥20');
    const givenUp = await scan(page);
    // The cloud keeps answering that the order is still pending, so the cancellation cannot finish
    // until the trials are cleared.
    const stillOpen = { state: 'pending', retryAfterMs: 1000 };
    trials.add({ request: 'POST /billing/recharge/wechat/:id/cancel', body: stillOpen, always: true });
    await press('取消充值');
    await press('放弃充值');
    await press('账单记录');
    await pane.getByText(/未取消成功/).waitFor();
    // Pays the code after the customer gave it up. The money must still arrive, 50 + 20 = 70, and
    // the warning about the failed cancellation must go.
    await pay(givenUp);
    trials.clear();
    await page.locator('.sidebar-account').getByText('¥70.00').waitFor();
    await pane.getByText('+¥20.00').waitFor();
    expect(await pane.getByText(/未取消成功/).count()).toBe(0);
    await press('‹ 返回账户');

    await order('¥100');
    await scan(page);
    // Index 2 is the third order, after those of ¥50 and ¥20. An expiry of 0 lies far in the past,
    // which spares the test the five minutes of waiting.
    Object.assign(records.orders[2] ?? {}, { expiresAt: 0 });
    await pane.getByText('二维码已过期,请重新充值').waitFor();
    await press('查看账单');
    await pane.getByText('已过期').waitFor();

    // 10,000 calls of 1234 millionths of a yuan make 12,340,000, shown as ¥12.34. The total must
    // cover all of them although only 20 rows, each of ¥0.001234, are on the page.
    const call = { accountId: records.accounts[0]?.accountId ?? '', model: 'practice', occurredAt: Date.now() };
    const price = { promptTokens: 100, completionTokens: 50, cacheTokens: 0, microYuan: 1234 };
    for (let id = 0; id < 10_000; id++) records.usage.push({ id: String(id), ...call, ...price });
    await pane.getByRole('tab', { name: '消费明细' }).click();
    await pane.getByText('¥12.34', { exact: true }).waitFor();
    expect(await pane.getByText('¥0.001234').count()).toBe(20);
  });

  test('may still be paid after everything was killed: the order is shown again, and the warning stands', async () => {
    const user = await createOnlineUser();
    onTestFinished(user.remove);
    const stillOpen = { state: 'pending', retryAfterMs: 1000 };
    user.cloud.trials.add({ request: 'POST /billing/recharge/wechat/:id/cancel', body: stillOpen, always: true });
    let app = await user.start();
    // Reads the variable app at each press, so it keeps working after a restart has replaced the
    // application.
    const press = (name: string) => app.page.getByRole('button', { name, exact: true }).last().click();
    const topUp = async () => {
      await app.page.locator('.sidebar-account').getByRole('button', { name: '充值', exact: true }).click();
      await app.page.getByRole('dialog').getByRole('checkbox').waitFor();
    };
    /** As a power cut does: the browser has no time to write anything. */
    const killAndStart = async () => {
      // The browser's process id is asked for over the DevTools protocol, because the browser and
      // the application's own process must both die by SIGKILL. The new start uses the same home,
      // so whatever is shown afterwards was stored before the kill.
      const browser = await app.page.context().browser()?.newBrowserCDPSession();
      const { processInfo = [] } = (await browser?.send('SystemInfo.getProcessInfo')) ?? {};
      const [shown] = processInfo.filter(({ type }) => type === 'browser');
      for (const pid of [shown?.id, app.process.pid]) process.kill(pid as number, 'SIGKILL');
      app = await user.start();
    };
    await signIn(app.page, '13800000001');
    await app.page.locator('.login-gate').waitFor({ state: 'detached' });
    await topUp();
    await app.page.getByRole('dialog').getByRole('checkbox').check();
    await press('¥50');
    const code = await scan(app.page);
    await killAndStart();
    await topUp();
    // The same code means the same order: the restart must not have opened a second one.
    expect(await scan(app.page)).toBe(code);

    await press('取消充值');
    await press('放弃充值');
    // This time the kill comes after the order was given up. The warning has to be found again
    // although the cancellation was never confirmed.
    await killAndStart();
    await topUp();
    await press('查看账单');
    await app.page.getByText(/未取消成功/).waitFor();
  });
});
