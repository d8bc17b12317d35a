/**
 * Walks through every screen of both editions in English, Chinese, Arabic and Hebrew, at three window sizes, and
 * reports raw keys, texts in the wrong language, cut texts, mirrored code and what bars people from using the screen.
 * Given a folder, it leaves pictures there. `LOCALES=ja,tr` names other languages.
 */
import { join } from 'node:path';
import { type AppLocale, loadLocale, type UiCatalog } from '../src/shared/i18n/index.ts';
import { canGoOnline } from '../tests/online.ts';
import { buildApplication } from './build.ts';
import { findBarriers } from './walk/barriers.ts';
import { findFaults, type Reading } from './walk/faults.ts';
import { type Journey, offline, online } from './walk/journeys.ts';
import { settle } from './walk/screens.ts';

const LOCALES = (process.env.LOCALES?.split(',') ?? ['en', 'zh-CN', 'ar', 'he']) as AppLocale[];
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

async function walk(journey: Journey, locale: AppLocale): Promise<void> {
  const reading = await readingOf(locale);
  let step = 0;
  await journey(locale, (page) => async (screen) => {
    const name = `${journey.name}-${String(++step).padStart(2, '0')}-${locale}`;
    const found = new Map<string, number[]>();
    for (const size of SIZES) {
      await page.setViewportSize(size);
      await settle(page);
      for (const fault of await page.evaluate(findFaults, reading))
        found.set(fault, [...(found.get(fault) ?? []), size.width]);
      if (pictures) await page.screenshot({ path: join(pictures, `${name}-${size.width}.png`) });
    }
    for (const barrier of await findBarriers(page))
      found.set(
        barrier,
        SIZES.slice(-1).map(({ width }) => width),
      );
    console.log(`${name} ${screen}`);
    for (const [fault, widths] of found) console.log(`    ${fault} (at ${widths.join(', ')})`);
    screens += 1;
    faults += found.size;
  });
}

for (const distribution of ['offline', 'online'] as const) await buildApplication(distribution);
// Each language has a window of its own, and they mostly wait.
for (const journey of canGoOnline ? [offline, online] : [offline])
  await Promise.all(LOCALES.map((locale) => walk(journey, locale)));
console.log(`${screens} screens, ${faults} faults`);
process.exitCode = faults > 0 ? 1 : 0;
