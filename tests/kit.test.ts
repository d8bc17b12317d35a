/** The pieces in a real browser, where focus, keys and layout are what users get. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Locator, type Page } from 'playwright-core';
import { createServer, type ViteDevServer } from 'vite';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { findBrowser } from '../src/platform/browser/find.ts';
import { freePort } from './application.ts';

let cacheDir: string;
let server: ViteDevServer;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  cacheDir = await mkdtemp(join(tmpdir(), 'quorvel-gallery-'));
  server = await createServer({
    cacheDir,
    logLevel: 'silent',
    server: { host: '127.0.0.1', port: await freePort(), watch: null },
  });
  await server.listen();
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  page = await browser.newPage();
  page.setDefaultTimeout(120_000);
});
beforeEach(() => page.goto(`${server.resolvedUrls?.local[0]}ui/gallery/`));
afterAll(async () => {
  await browser.close();
  await server.close();
  await rm(cacheDir, { recursive: true, force: true });
});

const focused = (what: Locator) => what.and(page.locator(':focus')).waitFor();
const gone = (what: Locator) => what.waitFor({ state: 'detached' });
const button = (name: string) => page.getByRole('button', { name });
async function press(...keys: string[]) {
  for (const key of keys) await page.keyboard.press(key);
}

test('a form in a dialog: Escape closes the innermost thing, Enter sends, the first error gets the focus', async () => {
  await page.getByRole('tab', { name: 'Forms' }).click();
  await button('Add model').click();
  const dialog = page.getByRole('dialog', { name: 'Add model' });
  const stillOpen = async () => expect(await dialog.getAttribute('data-state')).toBe('open');

  await focused(dialog.getByLabel('Provider'));
  await press('Space');
  await focused(dialog.getByRole('option', { name: 'Atlas' }));
  await press('Escape');
  await focused(dialog.getByLabel('Provider'));
  await stillOpen();

  await dialog.getByLabel('Search models').fill('a');
  await press('Escape');
  expect(await dialog.getByLabel('Search models').inputValue()).toBe('');
  await stillOpen();

  const model = dialog.getByLabel('Model', { exact: true });
  await model.click();
  await page.getByRole('option', { name: 'atlas-small' }).click();
  expect(await model.inputValue()).toBe('atlas-small');
  await model.fill('bor');
  await page.getByRole('listbox').waitFor();
  await press('Escape');
  await gone(page.getByRole('listbox'));
  await stillOpen();
  await model.fill('bore');
  await press('ArrowUp', 'Enter');
  expect([await model.inputValue(), await dialog.getByRole('alert').count()]).toEqual(['borealis-mini', 0]);

  await press('Enter');
  await focused(dialog.getByLabel('Name'));
  await page.keyboard.type('Mine');
  await dialog.getByLabel('Notes').press('Control+Enter');
  await gone(dialog);
  await focused(button('Add model'));
});

test('a menu opens at the pointer and by key, and the focus comes back even from its question', async () => {
  const target = button('Menu at the pointer');
  await target.click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await press('Escape');
  await focused(target);
  await press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Delete model' }).press('Enter');
  await focused(page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }));
  await press('Escape');
  await focused(target);
});

test.each([
  ['English', 'ltr', 'ArrowLeft', 'ArrowRight'],
  ['العربية', 'rtl', 'ArrowRight', 'ArrowLeft'],
])('in %s the tree and the divider follow the arrows', async (language, direction, toStart, toEnd) => {
  await page.getByRole('tab', { name: 'Data' }).click();
  await page.getByRole('radio', { name: language }).click();
  await page.locator(`html:dir(${direction})`).waitFor(); // a language is loaded when it is chosen
  const item = (name: string) => page.getByRole('treeitem', { name });
  await item('limits.ts').focus();
  await press(toStart, toStart);
  await gone(item('limits.ts'));
  await press(toEnd, toEnd, 't');
  await focused(item('test'));

  const divider = page.getByRole('separator');
  await divider.press(toStart);
  expect(await divider.getAttribute('aria-valuenow')).toBe('280');
  await divider.hover();
  await page.mouse.down();
  await page.mouse.move(toStart === 'ArrowLeft' ? 0 : 1270, 500);
  await page.mouse.up();
  await expect.poll(() => divider.getAttribute('aria-valuenow')).toBe('480');
});

test('after a press on a tab, the keys come back to it without a stop before', async () => {
  const tab = page.getByRole('tab', { name: 'Forms' });
  await tab.click();
  await press('Shift+Tab', 'Tab');
  await focused(tab);
});

test('what fails to draw leaves its page standing, and can be drawn again', async () => {
  await page.getByRole('tab', { name: 'States' }).click();
  await button('Fail to draw').click();
  await page.getByRole('heading', { name: 'Pieces' }).waitFor();
  await button('Try again').click();
  await button('Fail to draw').waitFor();
});
