/** The ways through the two editions: each from a fresh home, in one language. */
import { mkdirSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { boxRecord, sharedSkill } from '../../peers/box/record.ts';
import { startBox } from '../../peers/box/server.ts';
import { writeFirstConfig } from '../../peers/model/checkout.ts';
import { practiceModel } from '../../peers/model/server.ts';
import { type AppLocale, lookUp } from '../../src/shared/i18n/index.ts';
import { createUser } from '../../tests/application.ts';
import { createOnlineUser, openAccount, signIn } from '../../tests/online.ts';
import { ANSWERS } from './answers.ts';
import { type Look, visitDialog, visitScreens } from './screens.ts';

/**
 * The page exists only once a journey has started the application, so the journey hands it to
 * `lookAt` and calls the Look it gets back on each screen. The walk takes a journey's function
 * name for its reports and pictures, so renaming the constant renames those too.
 */
export type Journey = (locale: AppLocale, lookAt: (page: Page) => Look) => Promise<void>;

/**
 * Has to run before the application starts, and replaces the whole settings file.
 */
function chooseLanguage(home: string, locale: AppLocale): void {
  mkdirSync(home, { recursive: true });
  writeFileSync(join(home, 'desktop.json'), JSON.stringify({ locale }));
}

/**
 * Takes a key of the catalogue, not a text, so the same steps work in every language. The name
 * must match in full; where several buttons bear it, the last in the document is pressed, as
 * Playwright would otherwise refuse to choose.
 */
const presser = (page: Page, locale: AppLocale) => (key: string) =>
  page
    .getByRole('button', { name: lookUp(key, locale), exact: true })
    .last()
    .click();

/** All journeys share it; it ends with the walk. */
const modelPort = new Promise<number>((resolve) => {
  // Port 0 lets the system pick a free one, which is known only once the server listens. `unref`
  // keeps the server from holding the process open.
  const server = practiceModel.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port)).unref();
});

/** They look the same in every language. */
async function readAnswers(page: Page, look: Look): Promise<void> {
  // A new conversation makes the count of answers start at zero, so that `nth(index)` below is the
  // answer to the text just sent; the prose of an earlier chat would shift it.
  await page.keyboard.press('Control+n');
  for (const [index, text] of ANSWERS.entries()) {
    await page.getByRole('textbox').last().fill(text);
    await page.keyboard.press('Enter');
    await page.locator('.prose:visible').nth(index).waitFor();
    // The prose appears while the answer is still being written; it is looked at when it is whole.
    await page.locator('.stop').waitFor({ state: 'detached' });
    await look(`answer ${index + 1}`);
  }
}

/** Installs, chats, connects a box, and then visits all that the sidebar leads to. */
export const offline: Journey = async (locale, lookAt) => {
  const user = await createUser();
  // Languages are walked side by side, so each box takes its address from its user's port. The
  // last number stays within 1 to 251: port 8040 gives 8, and 8032, which leaves no remainder,
  // gives 251 rather than 0.
  const box = boxRecord(`127.9.9.${user.apiPort % 251 || 251}`, 'B1', {
    skills: [sharedSkill('minutes')],
    notices: [{ id: 'n1', title: 'Maintenance', body: 'On Friday.', publishedAt: new Date().toISOString() }],
  });
  const boxServer = await startBox(box);
  try {
    chooseLanguage(user.home, locale);
    // Like the language, this must be in the home before the start.
    await writeFirstConfig(user.home, await modelPort, 'practice-echo');
    const { page } = await user.start();
    const [look, press] = [lookAt(page), presser(page, locale)];

    for (const way of ['settings.connectSsh', 'welcome.connectRemote']) {
      await press(way);
      await look(way);
      await press('common.back');
    }
    await look('welcome');
    await press('welcome.getStarted');
    await look('before installing');
    await press('install.confirmInstallBtn');

    // A conversation with a tool step, which the sidebar then leads to like to any page.
    await page.getByRole('textbox').fill('Read the file !tool');
    await page.keyboard.press('Enter');
    await page.getByRole('main').getByText('The file has two lines').waitFor();
    // The function runs in the page and can't see `box`, so address and serial are passed as an
    // argument.
    await page.evaluate((at) => ostrelAPI.syncIntranet(at.address, at.serial), { address: box.address, serial: 'B1' });
    // Needs the conversation above: visitScreens waits for a first one in the sidebar.
    await visitScreens(page, look);
    // Comes last, so that visitScreens doesn't also walk through the conversation it adds.
    if (locale === 'zh-CN') await readAnswers(page, look);
  } finally {
    await user.remove();
    await boxServer.close();
  }
};

/** What only the online edition has: the gate, and the settings of somebody who has signed in. */
export const online: Journey = async (locale, lookAt) => {
  const user = await createOnlineUser({ practiceModel: false });
  try {
    chooseLanguage(user.home, locale);
    const { page } = await user.start();
    const [look, press] = [lookAt(page), presser(page, locale)];

    await page.locator('.login-gate form').waitFor();
    await page.waitForFunction(() => !document.querySelector('.splash')); // it is made ready behind that
    await look('signing in');
    await signIn(page, '13800000001');
    await page.locator('.login-gate').waitFor({ state: 'detached' });

    await openAccount(page);
    await visitDialog(page, look, 'Settings');
    // visitDialog closes what it visited with Escape, so the account is opened anew before each
    // next step.
    await openAccount(page);
    await press('settings.account.billingEntry');
    await visitDialog(page, look, 'Bills', { sections: false });
    await openAccount(page);
    await press('settings.account.rechargeBtn');
    // Looked at directly, because visitDialog would close the dialog and the steps below go on
    // inside it.
    await look('Top-up');
    await page.getByRole('dialog').getByRole('checkbox').check();
    await page.getByRole('button', { name: '¥50' }).click();
    await look('Top-up › code');
  } finally {
    await user.remove();
  }
};
