/** The installed online edition updates itself: first all that can go wrong, then the way it should go. */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync, truncateSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { reload } from '../../../tests/application.ts';
import { ANSWER, button, type Person, QUESTION, say, step, text, USER_DATA } from './person.ts';
import { type Maker, NOTICE } from './releases.ts';
import type { System } from './system.ts';

const PASSWORD = 'open sesame';
/**
 * Takes the lock on dpkg's front end, says so, and keeps it until its input ends. Without `flush`,
 * the word would sit in the buffer of the pipe, and the trial would wait for it forever.
 */
const HOLD_LOCK = `import fcntl, sys
lock = open('/var/lib/dpkg/lock-frontend', 'w')
fcntl.lockf(lock, fcntl.LOCK_EX)
print('held', flush=True)
sys.stdin.read()`;

/**
 * Listens before it acts, so that a window that opens at once is not missed.
 */
const windowAfter = async (page: Page, act: () => Promise<unknown>) =>
  (await Promise.all([page.context().waitForEvent('page'), act()]))[0];

/** Not awaited in the dialog itself, which closes before a click has ended. */
const confirm = (dialog: Page) =>
  dialog.evaluate(`setTimeout(() => document.querySelector('button:last-child').click())`);

/**
 * Waits for every text before it clicks the last button, and is done when the dialog has closed.
 */
async function acknowledge(dialog: Page, ...texts: (string | RegExp)[]): Promise<void> {
  for (const expected of texts) await dialog.getByText(expected).waitFor();
  await Promise.all([dialog.waitForEvent('close'), confirm(dialog)]);
}

const askToRestart = (page: Page) => windowAfter(page, () => button(page, 'common.restartToUpdate').click());

/**
 * Returns once the click is scheduled and leaves the outcome to the caller: another dialog, or a
 * restart.
 */
async function restartWith(page: Page, password: string): Promise<void> {
  const dialog = await askToRestart(page);
  await dialog.locator('input').fill(password);
  await confirm(dialog);
}

async function toldAfter(page: Page, password: string, ...texts: (string | RegExp)[]): Promise<void> {
  await restartWith(page, password);
  await acknowledge(await page.context().waitForEvent('page'), ...texts);
}

/**
 * Goes from one failure to the next in the same dialog: each leaves a retry button, which the
 * following step clicks. At the end the update is ready and the settings are closed.
 */
async function tryBadDownloads(system: System, maker: Maker, page: Page, next: string): Promise<void> {
  const says = (failure: string) => page.getByRole('dialog').getByText(text(`desktop.update.failures.${failure}`));
  await page.locator('.foot [aria-haspopup=menu]').last().click();
  await page.getByRole('menuitem', { name: text('navigation.settings') }).click();
  await page.getByRole('dialog').getByRole('button', { name: /关于/ }).click();

  step('a wrong signature');
  // Signed with a fresh pair of keys, while the application was built with the public key of the
  // maker's own.
  maker.forgeOffer(next);
  await button(page, 'settings.checkForUpdates').click();
  await says('signature').waitFor();

  step('a cut download');
  maker.offer(next);
  // The feed was written for the whole file, so half of it cannot match: of 1001 bytes, `>> 1`
  // leaves 500. The bytes are put back before the next retry.
  const whole = readFileSync(next);
  truncateSync(next, whole.length >> 1);
  await button(page, 'settings.retry').click();
  await says('incomplete').waitFor();
  writeFileSync(next, whole);

  step('a full disk');
  // Covers the folder of the downloads with a disk of 5 MB that the user may write to. Unmounting
  // it takes away what was written there and uncovers the real folder again.
  await system.asRoot(`mount -t tmpfs -o size=5m,uid=person small ${USER_DATA}/updates`);
  await button(page, 'settings.retry').click();
  await says('disk-full').waitFor();
  await system.asRoot(`umount ${USER_DATA}/updates`);

  step('a whole download');
  await button(page, 'settings.retry').click();
  await page.getByRole('dialog').getByText(text('settings.statusUpdateReady')).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

/**
 * The steps build on each other: the update downloaded in `tryBadDownloads` stays the pending one
 * through all refusals, until the right password installs it.
 */
export async function tryUpdates(system: System, person: Person, maker: Maker): Promise<void> {
  await system.install('sudo');
  await system.asRoot(`echo 'person:${PASSWORD}' | chpasswd; usermod -aG sudo person`);
  // Only packed here, not offered, so the check at the start finds the notice but no update.
  const next = maker.pack('900.1.0');
  const installed = () => person.run('quorvel --version');
  // Reads `page` at each call, so after a restart it asks the new window. `installed` asks the
  // package on the disk instead, which also works while no window is open.
  const running = () => page.evaluate(() => ostrelAPI.getAppVersion());

  step('a notice from the second mirror');
  let page = await person.startFromMenu();
  await button(page, 'settings.account.gateSkip').click();
  await page.getByText(NOTICE).waitFor();
  await page.waitForTimeout(5000); // the check of the start finds no offer yet
  await tryBadDownloads(system, maker, page, next);

  step('another installation at work');
  // Once "held" arrives, the lock is surely taken, and only then is the restart asked for.
  const other = system.start('python3', '-c', HOLD_LOCK);
  await once(other.stdout, 'data');
  await acknowledge(await askToRestart(page), text('desktop.update.busy'));
  other.stdin.end();
  await once(other, 'exit');

  step('a wrong password');
  // The refusal also shows the command for a terminal, and that has to name the package of the new
  // version.
  await toldAfter(page, 'wrong', text('desktop.update.refused'), /sudo apt-get install '.*900\.1\.0.*\.deb'/);
  await say(page, 'Still there? !tool');
  await page.getByRole('main').getByText(ANSWER).waitFor();

  step('a plain quit, where a password is needed');
  // Quitting must not install what would need a password: the old version stays, and the next
  // start offers the update again.
  await person.quit(page);
  assert.equal(await installed(), '900.0.0');
  page = await person.startFromMenu();
  await button(page, 'common.restartToUpdate').waitFor();
  await reload(page); // as a page that comes after the check

  step("no room on the system's disk");
  // The small disk holds 4096 bytes, and one file fills it, so the package cannot unpack its
  // icons.
  await system.asRoot(
    'mount -t tmpfs -o size=4k small /usr/share/icons; head -c 4096 /dev/zero >/usr/share/icons/full',
  );
  // Here the password is right, so the application does close for the installation. It reports the
  // failure, then comes back as the old version.
  await toldAfter(page, PASSWORD, text('desktop.update.notInstalled'), /No space left/);
  page = await person.restarted(page);
  // Has to go before the next attempt, which would otherwise fail in the same way.
  await system.asRoot('umount /usr/share/icons');
  assert.equal(await running(), '900.0.0');

  step('restart to update');
  await restartWith(page, PASSWORD);
  await page.getByRole('alertdialog').getByText(text('desktop.update.installing')).waitFor();
  page = await person.restarted(page);
  assert.equal(await running(), '900.1.0');
  // The chat from before the update is still listed, and still has its answer.
  await page.getByRole('navigation').getByText(QUESTION).click();
  await page.getByRole('main').getByText(ANSWER).waitFor();

  step('a plain quit, where no password is needed');
  // From here on sudo asks this user for nothing, so quitting alone is enough to install 900.2.0.
  await system.asRoot("echo 'person ALL=(ALL) NOPASSWD: ALL' >/etc/sudoers.d/person");
  maker.offer(maker.pack('900.2.0'));
  await page.evaluate(() => ostrelAPI.checkForUpdates());
  await button(page, 'common.restartToUpdate').waitFor();
  await person.quit(page);
  assert.equal(await installed(), '900.2.0');
}
