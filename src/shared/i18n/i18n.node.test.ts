import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { describe, expect, test } from 'vitest';
import { resources, t, translate, type UiCatalog } from './index.ts';

function texts(catalog: UiCatalog, path = ''): [key: string, text: string][] {
  return Object.entries(catalog).flatMap(([name, found]) =>
    typeof found === 'string' ? [[path + name, found] as [string, string]] : texts(found, `${path}${name}.`),
  );
}
const catalogOf = (locale: string) => new Map(texts(resources[locale]?.translation ?? {}));

test('a text comes from the language, else from English, else the key stands', () => {
  expect(t('sessions.newConversation', 'zh-CN')).toBe('新对话');
  expect(t('sessions.newConversation', 'pl')).toBe('New conversation');
  expect(t('Local / Others', 'zh-CN')).toBe('Local / Others');
  expect(t('common.backendUpdate', 'en')).toBe('common.backendUpdate');
  expect(t('common.constructor.name', 'en')).toBe('common.constructor.name');
});

test('values are put in as they are, at every place; a missing one leaves its place', () => {
  expect(t('install.stepLabel', 'en', { step: 2, title: '$& <b>', other: 1 })).toBe('Step 2/{{total}}: $& <b>');
});

describe('the form for a number', () => {
  test.each([
    ['en', 1, '1 skill'],
    ['en', 0, '0 skills'],
    ['en', 2, '2 skills'],
    ['zh-CN', 1, '1 个技能'],
    ['he', 1, '1 skill'],
    ['he', 2, '2 skills'],
  ])('%s, %i', (locale, count, text) => {
    expect(translate('agents.skillsCount', locale, { count })).toBe(text);
  });
});

test('a default stands in only for a text that no catalog has', () => {
  expect(translate('chat.nothing', 'en', { defaultValue: 'Read {{name}}', name: 'a.txt' })).toBe('Read a.txt');
  expect(translate('common.save', 'zh-CN', { defaultValue: 'no' })).toBe('保存');
});

test('both languages have the same places in each text', () => {
  const places = (text: string | undefined) => [...new Set(text?.match(/\{\{\w+\}\}/g))].sort();
  const english = catalogOf('en');
  const different = [...catalogOf('zh-CN')].filter(
    ([key, text]) => english.has(key) && String(places(text)) !== String(places(english.get(key))),
  );
  expect(different).toEqual([]);
});

test('every key that the interface names has a text in both languages', () => {
  const page = fileURLToPath(new URL('../../renderer', import.meta.url));
  const namespaces = Object.keys(resources.en?.translation ?? {}).join('|');
  const literal = new RegExp(`['"\`]((?:${namespaces})\\.[\\w.-]*\\w)['"\`]`, 'g');
  const known = new Map(['en', 'zh-CN'].map((locale) => [locale, [...catalogOf(locale).keys()]]));
  // Code may also name a group and choose the text below it by a code or a step.
  const names = (locale: string, key: string) =>
    known.get(locale)?.some((text) => text === key || text.startsWith(`${key}.`) || text.startsWith(`${key}_`));
  const missing = new Set<string>();
  for (const file of readdirSync(page, { recursive: true, encoding: 'utf8' })) {
    if (!/(?<!\.test)\.tsx?$/.test(file)) continue;
    for (const [, key = ''] of readFileSync(`${page}/${file}`, 'utf8').matchAll(literal)) {
      for (const locale of ['en', 'zh-CN']) if (!names(locale, key)) missing.add(`${locale} ${key} (${file})`);
    }
  }
  expect([...missing]).toEqual([]);
});
