/*
 * Starts the application afresh for each test, with a user of its own, and checks what concerns
 * the window as a whole: tabs, drafts, the clipboard, a locked data root and rest when idle. The
 * tests share no state, so they can be moved or run alone. The idle check runs on Linux only, as
 * it adds up the context switches that the kernel reports under /proc.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { createUser } from './application.ts';

/**
 * Registers the removal with the running test, so it also happens when the test fails. Call it
 * from inside a test.
 */
async function newUser() {
  const user = await createUser();
  onTestFinished(() => user.remove());
  return user;
}

test('Ctrl+W closes a tab, a chat that breaks leaves the others their drafts, and the clipboard is only written', async () => {
  const user = await newUser();
  await writeFirstConfig(user.home);
  const { page, quit } = await user.start();
  await page.getByRole('button', { name: '开始使用' }).click();
  await page.getByRole('button', { name: '安装 Quorvel' }).click();
  const field = page.getByRole('tabpanel').getByRole('textbox');
  const answer = page.getByRole('tabpanel').getByText('The file has two lines');
  await field.fill('Read the file !tool');
  await field.press('Enter');
  await answer.waitFor();
  await page.getByRole('navigation').getByRole('listitem').waitFor();

  await page.keyboard.press('Control+n');
  await expect.poll(() => page.getByRole('tab').count()).toBe(2);
  await page.keyboard.press('Control+w');
  await expect.poll(() => page.getByRole('tab').count()).toBe(1);

  // The chat measures what it shows; a browser that refuses this breaks the next page that is made.
  await field.fill('Not sent yet');
  // Keeps the real class under a global name, which the line that repairs the page reads back. The
  // page already shown has its observer and goes on working.
  await page.evaluate(`window.Intact = ResizeObserver; window.ResizeObserver = undefined`);
  await page.keyboard.press('Control+n');
  const again = page.getByRole('button', { name: '重试' });
  await page.getByRole('tabpanel').getByRole('alert').waitFor();
  await page.evaluate(`window.ResizeObserver = Intact`);
  // One failure may leave several retry buttons, so the first is pressed until none is left.
  while (await again.count()) await again.first().click();
  await field.waitFor();
  await page.getByRole('tab').first().click();
  await answer.waitFor();
  // The draft sits in the tab that didn't break, and must have survived its neighbour's failure.
  expect(await field.inputValue()).toBe('Not sent yet');

  expect(await page.evaluate(() => ostrelAPI.copyToClipboard('mine'))).toBeUndefined();
  const reading = await page.evaluate(
    `navigator.permissions.query({ name: 'clipboard-read' }).then(({ state }) => state)`,
  );
  // Writing worked just above, and the page still must not hold the permission to read.
  expect(reading).not.toBe('granted');
  expect(await quit()).toBe(0);
});

test('an account’s root stays shut with a login that can’t be read', async () => {
  const user = await newUser();
  await mkdir(user.home, { recursive: true });
  // Marks the folder as belonging to an account, while the session file beside it can't be read as
  // a login.
  const owner = { v: 1, kind: 'account', accountId: '7', claimedAt: new Date().toISOString(), claimedBy: 'session' };
  await writeFile(join(user.home, '.quorvel-root-owner.json'), JSON.stringify(owner));
  await writeFile(join(user.home, 'desktop-auth-session.bin'), '');
  const { page, quit } = await user.start();
  await page.getByRole('heading', { name: '恢复本机数据空间' }).waitFor();
  // Asks past the screen: the lock has to hold for the call itself and not just hide the page.
  await expect(page.evaluate(() => ostrelAPI.listProfiles())).rejects.toThrow('root-locked');
  await quit();
});

/** How often the threads that draw, and the engine's, have woken up so far. */
function wakeUps(folder: string): number {
  /** Processes may end while they are looked at. */
  const read = (path: string, look = (path: string): string[] => [readFileSync(path, 'utf8')]) => {
    try {
      // With the default, this gives one element, the file's text; with readdirSync, it gives the
      // names in a folder. Both are lists, so callers treat them alike.
      return look(`/proc/${path}`);
    } catch {
      // An empty list lets a process or thread that has just ended drop out of the sum instead of
      // failing the test.
      return [];
    }
  };
  // The browser's own processes have given up their environment.
  const isOwn = (pid: string) => ['environ', 'cmdline'].some((file) => read(`${pid}/${file}`)[0]?.includes(folder));
  return readdirSync('/proc')
    .filter((pid) => /^\d+$/.test(pid) && isOwn(pid))
    .flatMap((pid) => read(`${pid}/task`, readdirSync).flatMap((thread) => read(`${pid}/task/${thread}/status`)))
    .filter((status) => /^Name:\t(?:Compositor|VizCompositor|python)/.test(status))
    .reduce((sum, status) => sum + Number(/^voluntary_ctxt_switches:\t(\d+)/m.exec(status)?.[1]), 0);
}

test.runIf(process.platform === 'linux')('with a chat in front and nobody there, nothing is drawn', async () => {
  const user = await newUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  const { page, quit } = await user.start();
  await page.getByRole('tabpanel').getByRole('textbox').fill('Hello !tool');
  await page.keyboard.press('Enter');
  await page.getByRole('tabpanel').getByText('The file has two lines').waitFor();
  // The counters run from the birth of a thread, so only a difference says anything: 1000 before
  // and 1012 after make 12, which is below the limit of 25. The first five seconds may still be
  // busy with the reply; the poll then measures again.
  const inSeconds = async (seconds: number) => {
    const before = wakeUps(dirname(user.home));
    await wait(seconds * 1000);
    return wakeUps(dirname(user.home)) - before;
  };
  // A text cursor that blinks for ever makes 160 of them, and a server that looks round ten times a second 50.
  await expect.poll(() => inSeconds(5)).toBeLessThan(25);
  await quit();
});
