/** The installed Quorvel is replaced: by an installer that its user starts, and then by itself. */
import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { ANSWER, button, QUESTION, say, step, text, until } from '../package/trial/person.ts';
import type { Maker } from '../package/trial/releases.ts';
import { PROGRAMS, type User } from './user.ts';

/**
 * The new program lies here, in a folder of its own, before it takes the old one's place. Holding
 * it therefore stops an update halfway.
 */
const NEW_PROGRAM = `${PROGRAMS}/quorvel-next/quorvel.exe`;

/**
 * Asks the program that is running, not the files on the disk, which may already be another
 * version's.
 */
const running = (page: Page) => page.evaluate(() => ostrelAPI.getAppVersion());

/**
 * Finds the earlier conversation by its question and waits for the answer, which shows that the
 * history came through the update.
 */
async function seesItsChat(page: Page): Promise<void> {
  await page.getByRole('navigation').getByText(QUESTION).click();
  await page.getByRole('main').getByText(ANSWER).first().waitFor();
}

/** `page` shows the offline edition. */
export async function tryUpdates(user: User, page: Page, maker: Maker): Promise<void> {
  const next = maker.pack('900.0.0');

  step('an installer, while an answer streams and its user wants it');
  page.on('dialog', () => {}); // Quorvel answers the browser's own question; else Playwright would, with a yes
  await say(page, '!hold');
  await page.getByRole('button', { name: text('chat.stop') }).waitFor();
  // Not awaited, since the installer can't end before the question in the page is answered. Both
  // outcomes become text: a failure in the meantime is no unhandled rejection, and a success fails
  // the match below.
  const refused = user.install(next).then(
    () => 'installed',
    (error: Error) => error.message,
  );
  const question = page.getByRole('alertdialog');
  await question.waitFor();
  await question.getByRole('button', { name: text('common.cancel') }).click();
  assert.match(await refused, new RegExp(`${basename(next)} ended with 3:`), 'it gives up');
  assert.notEqual(await running(page), '900.0.0');

  step('an installer, with nothing to lose');
  await page.getByRole('button', { name: text('chat.stop') }).click();
  await page.getByRole('button', { name: text('chat.stop') }).waitFor({ state: 'detached' });
  await user.install(next);
  assert.ok(!(await user.isOpen()), 'Quorvel was asked to close');
  // The old page went with its program, so `page` has to be replaced after each restart.
  page = await user.startFromMenu();
  assert.equal(await running(page), '900.0.0');
  await button(page, 'settings.account.gateSkip').click();
  await seesItsChat(page);

  step('restart to update, while a scanner holds the new program');
  maker.offer(maker.pack('900.1.0'));
  await page.evaluate(() => ostrelAPI.checkForUpdates());
  // The scanner has to be watching before the click, or the file could come and be used before it
  // is held.
  let scanner = await user.hold(NEW_PROGRAM);
  await button(page, 'common.restartToUpdate').click();
  await scanner.begins();
  // Counted from when the file is held, so the update passes only if it keeps trying for these 20
  // seconds.
  await wait(20_000);
  await scanner.release();
  page = await user.restarted(page);
  assert.equal(await running(page), '900.1.0');
  await seesItsChat(page);

  step('a plain quit, while a scanner holds it for too long');
  maker.offer(maker.pack('900.2.0'));
  await page.evaluate(() => ostrelAPI.checkForUpdates());
  await button(page, 'common.restartToUpdate').waitFor();
  scanner = await user.hold(NEW_PROGRAM);
  await user.quit(page);
  // Here the file stays held until the installer gives up and asks. It is released before Return
  // is pressed, so the second try finds it free.
  await user.seesBox();
  await scanner.release();
  await user.press('Return'); // tries again
  await until('the installer has ended', async () => !(await user.installerRuns()));
  assert.equal(user.installedVersion(), '900.2.0');
  assert.ok(!(await user.isOpen()), 'it stays closed');

  // Both ends leave an entry for the next log-on, which `logOnAgain` carries out. `next` is still
  // 900.0.0, so an older version is put over 900.2.0 here.
  for (const end of ['cancelled', 'killed']) {
    step(`an update that is ${end} in the middle, and the next log-on`);
    scanner = await user.hold(NEW_PROGRAM);
    const ended = user.install(next, '/UPDATE').catch(() => 'not installed');
    await scanner.begins();
    if (end === 'cancelled') {
      await user.seesBox();
      await user.press('Escape');
    } else {
      // Killed only now, when there is no program left in its usual place and the repair has real
      // work to do.
      await until('the old program is gone', () => !user.has(`${PROGRAMS}/quorvel.exe`));
      await user.killInstaller();
    }
    assert.equal(await ended, 'not installed');
    // The repair needs the same file, so the scanner must let go before the log-on.
    await scanner.release();
    await user.logOnAgain();
    assert.ok(user.has(`${PROGRAMS}/quorvel.exe`) && !user.has(`${PROGRAMS}/quorvel-next`), 'it is repaired in place');
  }
}
