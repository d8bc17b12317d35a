import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { MESSAGING_PLATFORM_CATALOG, MESSAGING_TOOLSETS } from '../messaging/catalog.ts';
import { APP_LOCALES, type AppLocale, loadLocale, lookUp, t, translate, type UiCatalog } from './index.ts';
import { MAIN_TEXTS } from './main-texts.ts';

function texts(catalog: UiCatalog, path = ''): [key: string, text: string][] {
  return Object.entries(catalog).flatMap(([name, found]) =>
    typeof found === 'string' ? [[path + name, found] as [string, string]] : texts(found, `${path}${name}.`),
  );
}
const textsOf = async (locale: AppLocale) => new Map(texts(await loadLocale(locale)));
const [english, chinese] = await Promise.all([textsOf('en'), textsOf('zh-CN')]);

/** In English these come with the thing they describe, and a catalog would hide them. */
const NOT_IN_ENGLISH = /^(gateway\.(platformDesc|toolsetLabel|toolsetDesc|envVar)|chat\.commandMenu\.descriptions)\./;
const withoutForm = (key: string) => key.replace(/_(one|other)$/, '');

test('a text comes from the language once it is loaded, else from English, else the key stands', async () => {
  expect(lookUp('navigation.settings', 'pl')).toBe('Settings');
  await loadLocale('pl');
  expect(lookUp('navigation.settings', 'pl')).toBe('Ustawienia');
  expect(lookUp('sessions.newConversation', 'pl')).toBe('New conversation');
  expect(lookUp('setup.providerCards.local.tag', 'zh-CN')).toBe('');
  for (const noText of ['Local / Others', 'common.backendUpdate', 'common.constructor.name'])
    expect(lookUp(noText, 'zh-CN')).toBe(noText);
});

test('values are put in as they are; a missing one leaves its place', () => {
  expect(lookUp('install.stepLabel', 'en', { title: '$& <b> {{step}}', step: 2, other: 1 })).toBe(
    'Step 2/{{total}}: $& <b> {{step}}',
  );
});

test.each([
  ['agents.skillsCount', 'en', 1, '1 skill'],
  ['agents.skillsCount', 'en', 0, '0 skills'],
  ['agents.skillsCount', 'zh-CN', 1, '1 个技能'],
  ['agents.skillsCount', 'he', 1, '\u200e1 skill'],
  ['office.agentCount', 'he', 2, '2 סוכנים'],
  ['office.agentCount', 'ar', 11, 'الوكلاء: 11'],
  ['office.agentCount', 'ja', 1, '1 agent'],
] as const)('the form of %s in %s for %i', async (key, locale, count, text) => {
  await loadLocale(locale);
  expect([translate(key, locale, { count }), lookUp(key, locale, { count })]).toEqual([text, text]);
});

test('English on a page that runs from the right keeps its signs; words that are compared stay bare', () => {
  expect(lookUp('chat.commandsHint', 'ar')).toBe('\u200e/ Commands');
  expect(lookUp('common.loading', 'ar')).toBe('Loading...\u200e');
  expect(lookUp('settings.account.billingBack', 'ar')).toBe('‹ Back to account');
  expect(lookUp('settings.account.deleteStep3Keyword', 'he')).toBe('DELETE');
});

test('a sentence in Arabic that begins with a Latin name still runs from the right', () => {
  expect(lookUp('office.setupDesc1', 'ar')).toMatch(/^\u200fKavrin/);
});

test('a default stands in only for a text that no catalog has', () => {
  expect(translate('chat.nothing', 'en', { defaultValue: 'Read {{name}}', name: 'a.txt' })).toBe('Read a.txt');
  expect(translate('chat.nothing', 'ar', { defaultValue: 'A group bot.' })).toBe('A group bot.\u200e');
  expect(translate('common.save', 'zh-CN', { defaultValue: 'no' })).toBe('保存');
});

test('English and Chinese have the same texts', () => {
  const keysOf = (catalog: Map<string, string>) => new Set([...catalog.keys()].map(withoutForm));
  const lacking = (some: Set<string>, all: Set<string>) => [...all].filter((key) => !some.has(key));
  expect(lacking(keysOf(chinese), keysOf(english))).toEqual([]);
  expect(lacking(keysOf(english), keysOf(chinese)).filter((key) => !NOT_IN_ENGLISH.test(key))).toEqual([]);
  expect([...english.keys()].filter((key) => key.startsWith('gateway.') && NOT_IN_ENGLISH.test(key))).toEqual([]);
});

test('Chinese has words for each messenger, what it asks for and what it can be given', () => {
  const wanted = MESSAGING_PLATFORM_CATALOG.flatMap(({ id, variables }) => [
    `platformDesc.${id}`,
    ...variables.flatMap(({ key }) => [`envVar.${key}.prompt`, `envVar.${key}.description`]),
  ]);
  for (const toolset of Object.keys(MESSAGING_TOOLSETS))
    wanted.push(`toolsetLabel.${toolset}`, `toolsetDesc.${toolset}`);
  expect(wanted.filter((key) => !chinese.has(`gateway.${key}`))).toEqual([]);
});

test.each(APP_LOCALES)('%s has no text that English lacks, and the same places and markup in each', async (locale) => {
  const places = (text = '') => String([...new Set(text.match(/\{\{.*?\}\}|<\/?[a-z-]+>/g))].sort());
  const own = [...(await textsOf(locale))].filter(([key]) => !NOT_IN_ENGLISH.test(key));
  expect(own.filter(([key, text]) => !english.has(key) || places(text) !== places(english.get(key)))).toEqual([]);
});

/** How many texts each language has at least: a namespace that drops out of its index would turn English unnoticed. */
const COVERAGE: Partial<Record<AppLocale, Record<string, number>>> = {
  ar: { errors: 4, memory: 47, navigation: 40, office: 44, setup: 49, skills: 23, welcome: 20 },
  es: { install: 24, navigation: 22, office: 24 },
  he: {
    errors: 4,
    extensions: 27,
    install: 24,
    navigation: 22,
    office: 44,
    plaza: 18,
    providers: 14,
    settings: 152,
    skills: 23,
  },
  id: { agents: 31, errors: 4, gateway: 14, install: 24, office: 24, settings: 104, tools: 39 },
  ja: { errors: 4, install: 24, models: 22, office: 24, sessions: 22, soul: 7 },
  pl: { errors: 4, install: 24, navigation: 22, office: 24 },
  'pt-BR': { agents: 31, errors: 4, install: 24, office: 24, setup: 47 },
  'pt-PT': { agents: 31, errors: 4, gateway: 14, install: 24, office: 24, settings: 99 },
  tr: { errors: 4, extensions: 27, install: 24, office: 24, plaza: 18 },
  'zh-TW': {
    chat: 87,
    errors: 9,
    install: 24,
    kanban: 70,
    models: 29,
    navigation: 22,
    office: 24,
    providers: 13,
    soul: 7,
  },
};

test.each(APP_LOCALES.filter((locale) => COVERAGE[locale]))('%s has its groups', async (locale) => {
  const keys = [...(await textsOf(locale)).keys()];
  for (const [namespace, least] of Object.entries(COVERAGE[locale] ?? {}))
    expect(keys.filter((key) => key.startsWith(`${namespace}.`)).length, namespace).toBeGreaterThanOrEqual(least);
});

/** The keys and groups that the code below `folder` names and `known` lacks. Code may name a group and choose below it. */
function unknownKeys(folder: string, known: string[], speaks: (code: string) => boolean = () => true): string[] {
  const namespaces = [...new Set([...english.keys()].map((key) => key.split('.')[0]))].join('|');
  const literal = new RegExp(`['"\`]((?:${namespaces})\\.[\\w.-]*)(\\$\\{|['"\`])`, 'g');
  const root = fileURLToPath(new URL(`../../${folder}`, import.meta.url));
  return readdirSync(root, { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test|fixture)\.tsx?$/.test(file))
    .flatMap((file) => {
      const code = readFileSync(`${root}/${file}`, 'utf8');
      return [...(speaks(code) ? code.matchAll(literal) : [])]
        .filter(([, named = '', end]) => {
          if (named.startsWith('chat.gpt')) return false; // names in the page's storage
          if (/\.(json|md|log|css|db|yaml)$/.test(named)) return false;
          const start = end === '${' || named.endsWith('.') ? named : `${named}.`;
          return !known.some((key) => withoutForm(key) === named || key.startsWith(start));
        })
        .map(([, named]) => `${named} (${file})`);
    });
}

test('every key that the interface names has a text', () => {
  expect(unknownKeys('renderer', [...chinese.keys()])).toEqual([]);
});

test('the main process carries every text that it names, in each language that has it', async () => {
  const carried = texts(MAIN_TEXTS.en ?? {}).map(([key]) => key);
  const speaks = (code: string) => /\bt\b[^;]*from '[./]*shared\/i18n/.test(code);
  expect(unknownKeys('main', carried, speaks)).toEqual([]);
  for (const locale of APP_LOCALES) {
    await loadLocale(locale);
    expect(carried.filter((key) => t(key, locale) !== lookUp(key, locale))).toEqual([]);
  }
});

test.each(APP_LOCALES)('no file of %s is left out of its index', (locale) => {
  const folder = fileURLToPath(new URL(locale, import.meta.url));
  const files = readdirSync(folder);
  const code = files.map((file) => readFileSync(`${folder}/${file}`, 'utf8')).join('');
  expect(files.filter((file) => !code.includes(`'./${file}'`))).toEqual(['index.ts']);
});
