/*
 * Runs chats over SSH against a practice host that can go away, come back or change its key.
 * `begin` starts host and application anew for each test and hands the page to the helpers, so the
 * tests don't depend on one another. They write in the window, then look into the far host's store
 * for the prompts that really arrived. Most of them break something on the way and check that a
 * message is neither lost nor sent twice, and that the window says what happened.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { describe, expect, onTestFinished, test } from 'vitest';
import { type OverSsh, say, startOverSsh } from './over-ssh.ts';
import { hasSshd } from './ssh-host.ts';

/**
 * Used for a file placed on the far host and for a picture attached in the window.
 */
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

describe.skipIf(!hasSshd)('a chat over SSH', () => {
  let ssh: OverSsh;
  let page: Page;
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).filter({ visible: true });
  // Skips what lies in a `.hide` element, so that a text in a hidden tab is not counted.
  const text = (words: string | RegExp) =>
    page.getByText(words).filter({ visible: true }).and(page.locator(':not(.hide *)'));

  // Reads the user messages of one profile, oldest first. `home` is a prefix that ends in a slash:
  // `profiles/work/` leads to `profiles/work/state.db`, nothing to the default profile.
  function prompts(home = ''): string[] {
    using db = new DatabaseSync(ssh.far(`${home}state.db`), { timeout: 10_000 });
    const rows = db.prepare("SELECT content FROM messages WHERE role = 'user' ORDER BY id").all();
    return rows.map(({ content }) => String(content));
  }

  /** Each try of each test has a host and an application of its own. */
  async function begin(options?: Parameters<typeof startOverSsh>[0]): Promise<void> {
    ssh = await startOverSsh(options);
    // Registered right after the start, so that host and application are stopped even when the
    // test fails later.
    onTestFinished(ssh.stop);
    ({ page } = ssh);
  }

  test('the Welcome screen says why a host won’t do, and leads to a chat where no gateway has run', async () => {
    await begin({ connect: false });
    const { host } = ssh;
    // Fills in the whole form each time, with `change` replacing single fields of a login that
    // works. The values go in by position, so their order has to match the form: the far port is
    // the fourth field, the key's path the fifth.
    async function tryLogin(change = {}) {
      const { host: name, port, username, keyPath } = { ...host.login, ...change };
      const typed = [name, port, username, ssh.remotePort, keyPath];
      for (const [index, value] of typed.entries()) await page.locator('form input').nth(index).fill(String(value));
      await page.keyboard.press('Enter');
    }

    await button(/SSH/).click();
    // On an `ssh` command line, a name with a leading hyphen would be read as an option. It has to
    // be refused as a name.
    await tryLogin({ host: '-oProxyCommand=id' });
    await text('名称不能以').waitFor();
    await tryLogin({ keyPath: host.wrongKey });
    await text('拒绝了登录').waitFor();
    // The login still works now, but the engine is no longer where it is looked for. The message
    // must tell these two apart.
    rmSync(host.launcher);
    renameSync(host.checkout, join(host.home, 'my tools'));
    await tryLogin();
    await text('SSH 连接测试失败：登录成功').waitFor();
    // What the words advise for an engine in an unusual place.
    const launcher = join(host.home, '.config/ostrel-desktop/remote-ostrel');
    mkdirSync(dirname(launcher), { recursive: true });
    // The quotes matter because the new folder has a space in its name; `"$@"` passes the
    // arguments on unchanged. The mode makes the script executable.
    writeFileSync(launcher, '#!/bin/sh\nexec /usr/bin/python3 -B "$HOME/my tools/ostrel" "$@"\n', { mode: 0o755 });
    // None of the failed attempts, nor the successful login without an engine, may have switched
    // the connection.
    expect((await page.evaluate(() => ostrelAPI.getConnectionConfig())).mode).toBe('local');

    await tryLogin();
    await say(page, 'Roses need pruning');
    await text('This is practice, the').waitFor();
    await page.getByRole('navigation').getByText('Roses').waitFor();
    // The key is read from the far host's `.env`, to check that it shows up neither in the status
    // nor in the application's output.
    const key = /API_SERVER_KEY=(\w+)/.exec(readFileSync(ssh.far('.env'), 'utf8'))?.[1] ?? '';
    const status = await page.evaluate(() => ostrelAPI.dashboardStatus());
    expect(status.running).toBe(true);
    expect(JSON.stringify(status) + ssh.application.output()).not.toContain(key);
  });

  test('files go there and come from there; steps, words and pictures are there at once and after reopening', async () => {
    await begin();
    const file = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('milk') };
    await page.locator('input[type=file]').last().setInputFiles(file);
    await say(page, 'Read this !tool');
    await text('The file has two lines').waitFor();
    expect(prompts().at(-1)).toContain('notes.txt');
    writeFileSync(ssh.far('rose.png'), Buffer.from(PIXEL, 'base64'));
    // No file of this machine has that name.
    expect(await page.evaluate(() => ostrelAPI.readMediaFile('~/.ostrel/rose.png'))).toContain(PIXEL);

    await page.keyboard.press('Control+n');
    const picture = { name: 'a.png', mimeType: 'image/png', buffer: Buffer.from(PIXEL, 'base64') };
    await page.locator('input[type=file]').last().setInputFiles(picture);
    await say(page, 'Look at it !tool:aloud');
    await text('the page has no such button').waitFor();
    // Counts the two sentences spoken between the steps and the pictures, which gives `[2, 1]`
    // when everything is there once.
    const shown = async () => [
      await text(/^(First I read the file|Then I press the button)\.$/).count(),
      await page.getByRole('main').locator('img').filter({ visible: true }).count(),
    ];
    expect(await shown()).toEqual([2, 1]);

    await page.keyboard.press('Control+w');
    await page.getByRole('navigation').getByText('Look at it').click();
    await text('the page has no such button').waitFor();
    // Polled this time, as a reopened chat is loaded from the host and the picture may come after
    // the text.
    await expect.poll(shown).toEqual([2, 1]);
  });

  test('an answer that the line was cut in comes whole, once', async () => {
    await begin();
    await say(page, 'Counting !slow:7');
    // The prompt must have reached the host before the line goes away; otherwise there would be no
    // answer to pick up.
    await expect.poll(() => prompts()).toContain('Counting !slow:7');
    ssh.host.goAway();
    await text('连接已中断').waitFor();
    ssh.host.comeBack();
    await text('1 2 3 4 5 6 7').waitFor();
    await text('连接已中断').waitFor({ state: 'detached' });
    expect(await text('1 2 3 4 5 6 7').count()).toBe(1);
    expect(prompts().filter((prompt) => prompt.startsWith('Counting'))).toHaveLength(1);
  });

  test('a gateway that its user stops under an answer stays stopped until the next message, also after reopening', async () => {
    await begin();
    await say(page, 'Counting !slow:100');
    await expect.poll(() => prompts()).toContain('Counting !slow:100');
    expect(await page.evaluate(() => ostrelAPI.stopGateway())).toBe(true);
    await text('连接已中断').waitFor();
    // Eight seconds in which an automatic reconnection could start the gateway again. The requests
    // after it must not do so either: the list comes back empty and the renaming is refused.
    await wait(8000);
    expect(await page.evaluate(() => ostrelAPI.listCronJobs())).toEqual([]); // as the page of schedules asks
    await expect(page.evaluate(() => ostrelAPI.updateSessionTitle('any', 'New'))).rejects.toThrow('网关已停止');
    expect(await page.evaluate(() => ostrelAPI.runOstrelUpdate())).toEqual({ success: true });
    await ssh.application.quit();
    // The page of the application that has quit is of no more use, so the helpers get the new one.
    ({ page } = await ssh.start());
    await page.getByRole('navigation').getByText('Counting').click();
    await wait(2000);
    // Opening the chat again is not a reason to start the gateway. Sending the next message is.
    expect(await page.evaluate(() => ostrelAPI.gatewayStatus())).toBe(false);
    await say(page, 'Go on');
    await text('This is practice, the').waitFor();
  });

  test('while the line is away a chat can’t be opened nor a command allowed; both go on once it is back', async () => {
    await begin({ faults: 'new-id' });
    await say(page, 'Clean up !approve');
    await button('批准').waitFor();
    ssh.host.goAway();
    // This approval can't get through. The button has to stay, so that the same question can be
    // answered once the line is back.
    await button('批准').click();
    await text('无法送达你的回答').waitFor();
    ssh.host.comeBack();
    await button('批准').click();
    await text('The folder is gone.').waitFor();
    await text('连接已中断').waitFor({ state: 'detached' });
    // Although the button was pressed twice, the answer and the command each stand in the chat
    // once.
    expect([await text('/approve').count(), await text('运行命令').count()]).toEqual([1, 1]);

    await page.keyboard.press('Control+w');
    await text('The folder is gone.').waitFor({ state: 'detached' });
    ssh.host.goAway();
    await page.getByRole('navigation').getByText('Clean up').click();
    await text('无法连接 SSH 主机').waitFor();
    // The retry fails as well, since the host is still away. After its return the chat opens
    // without another click.
    await button('重试').click();
    await text('无法连接 SSH 主机').waitFor();
    ssh.host.comeBack();
    await text('The folder is gone.').waitFor();
  });

  test('two tabs on two profiles answer at once', async () => {
    await begin();
    await page.evaluate(() => ostrelAPI.createProfile('work', 'default'));
    // Long enough to be still running while the other profile is opened, asked and answered.
    await say(page, 'At home !slow:100');
    await expect.poll(() => prompts()).toContain('At home !slow:100');
    await button(/^管理/).click();
    await page.getByRole('menuitem', { name: '管理档案' }).click();
    await page.getByRole('row').filter({ hasText: 'work' }).getByRole('button', { name: '聊天' }).click();
    await say(page, 'At work !slow:3');
    await text(/^1 2 3$/).waitFor();
    // Each profile has its own store: the work profile holds its one prompt, and the default
    // profile got nothing after its own.
    expect([prompts('profiles/work/'), prompts().at(-1)]).toEqual([['At work !slow:3'], 'At home !slow:100']);

    await page.getByRole('tab', { name: /At home/ }).click();
    expect(await text('连接已中断').count()).toBe(0);
    // That the stop button is there shows that the first answer kept running beside the second.
    await button('停止').click();
    await button('停止').waitFor({ state: 'detached' });
  });

  test('the legacy road, chosen in the settings, carries a chat too', async () => {
    await begin();
    await page.keyboard.press('Control+,');
    const dialog = page.getByRole('dialog');
    await dialog.getByText('连接', { exact: true }).click();
    await dialog.getByRole('radio').last().click();
    await button('保存').first().click();
    await text('连接已保存').waitFor();
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
    // This confirms that the other transport is in use before a chat is sent over it.
    expect(await page.evaluate(() => ostrelAPI.dashboardStatus())).toMatchObject({ supported: false });

    await page.keyboard.press('Control+n');
    await say(page, 'The old way');
    await text('This is practice, the').waitFor();
    await page.getByRole('navigation').getByText('The old way').waitFor();
  });

  test('a host whose key has changed gets no prompt, and the chat says why', async () => {
    await begin();
    // The remembered key is changed before the line is cut, so that the reconnection is what meets
    // the mismatch. The prompt is sent after the tunnel is reported down; over the old one it
    // would still get through.
    ssh.host.rememberAnotherHostKey();
    ssh.host.cut();
    await expect.poll(() => page.evaluate(() => ostrelAPI.isSshTunnelActive())).toBe(false);
    await say(page, 'A secret');
    await page.getByRole('main').getByText('主机密钥与之前不同').filter({ visible: true }).first().waitFor();
    // The store on the host is the proof: the words must not have arrived there, whatever the
    // window shows.
    expect(prompts()).not.toContain('A secret');
  });
});
