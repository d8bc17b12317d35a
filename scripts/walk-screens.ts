/**
 * Walks through every screen of a fresh installation in English, Chinese and Hebrew, at three window sizes, and
 * reports raw keys, texts in the wrong language, cut texts and mirrored code. Given a folder, it leaves pictures there.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { type AppLocale, loadLocale, lookUp, type UiCatalog } from '../src/shared/i18n/index.ts';
import { createUser } from '../tests/application.ts';
import { buildApplication } from './build.ts';
import { findFaults, type Reading } from './walk/faults.ts';
import { type Look, settle, visitScreens } from './walk/screens.ts';

const LOCALES: AppLocale[] = ['en', 'zh-CN', 'he'];
const SIZES = [
  { width: 900, height: 600 },
  { width: 1920, height: 1080 },
  { width: 1280, height: 800 },
];
const pictures = process.argv[2];

const textsOf = (catalog: UiCatalog): string[] =>
  Object.values(catalog).flatMap((found) => (typeof found === 'string' ? found : textsOf(found)));

async function readingOf(locale: AppLocale): Promise<Reading> {
  const english = await loadLocale('en');
  const own = new Set(textsOf(await loadLocale(locale)));
  // Only Chinese is complete: in the others, English is the answer for what they lack.
  const foreign = locale === 'zh-CN' ? textsOf(english).filter((text) => !own.has(text)) : [];
  return { namespaces: Object.keys(english), foreign };
}

let screens = 0;
let faults = 0;

/** Opens the page anew in `locale`, and answers how to look at its screens. */
async function speak(page: Page, locale: AppLocale): Promise<Look> {
  const reading = await readingOf(locale);
  await page.evaluate((chosen) => ostrelAPI.setLocale(chosen), locale);
  await page.reload();
  await page.locator(`html[lang="${locale}"]`).waitFor();
  return async (screen) => {
    const number = String(++screens).padStart(3, '0');
    const found = new Map<string, number[]>();
    for (const size of SIZES) {
      await page.setViewportSize(size);
      await settle(page);
      for (const fault of await page.evaluate(findFaults, reading))
        found.set(fault, [...(found.get(fault) ?? []), size.width]);
      if (pictures) await page.screenshot({ path: join(pictures, `${number}-${locale}-${size.width}.png`) });
    }
    console.log(`${number} ${locale} ${screen}`);
    for (const [fault, widths] of found) console.log(`    ${fault} (at ${widths.join(', ')})`);
    faults += found.size;
  };
}

await buildApplication('offline');
const user = await createUser();
try {
  await writeFirstConfig(user.home);
  const { page, quit } = await user.start();
  const button = (key: string, locale: AppLocale) =>
    page.getByRole('button', { name: lookUp(key, locale), exact: true });
  for (const locale of LOCALES) {
    const look = await speak(page, locale);
    await button('welcome.getStarted', locale).waitFor();
    await look('welcome');
    await button('welcome.getStarted', locale).click();
    await look('before installing');
    if (locale === LOCALES.at(-1)) await button('install.confirmInstallBtn', locale).click();
  }
  // A conversation with a tool step, which the sidebar then leads to like to any page.
  await page.getByRole('textbox').fill('Read the file !tool');
  await page.keyboard.press('Enter');
  await page.getByText('The file has two lines').waitFor();
  for (const locale of LOCALES) await visitScreens(page, await speak(page, locale));
  await quit();
} finally {
  await user.remove();
}
console.log(`${screens} screens, ${faults} faults`);
process.exitCode = faults > 0 ? 1 : 0;
