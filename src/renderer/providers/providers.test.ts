/*
 * Holds the tables of providers, credentials and texts against each other, so that an entry added
 * to one of them and forgotten in another is noticed. The last test follows a provider's id
 * through `providerLabelKey` to the English text.
 */
import { expect, test } from 'vitest';
import { LOCAL_PRESETS, PROVIDER_ENV_KEYS } from '../../shared/models/providers.ts';
import { t } from '../i18n/index.ts';
import { PROVIDERS, providerLabelKey, SETTINGS_SECTIONS } from './index.ts';
import { OPENAI_COMPATIBLE_BASE_URLS } from './providers.ts';

test('every provider and preset has an address where one is needed, and a single entry', () => {
  const values = PROVIDERS.options.map(({ value }) => value);
  expect(new Set(values).size).toBe(values.length);
  // An entry without an address stands in the table as an empty text, and fails the pattern here.
  for (const [id, url] of Object.entries(OPENAI_COMPATIBLE_BASE_URLS)) expect(`${id} ${url}`).toMatch(/^\S+ https?:/);
  for (const { id, baseUrl } of LOCAL_PRESETS) expect(OPENAI_COMPATIBLE_BASE_URLS[id]).toBe(baseUrl);
});

test('each credential has words in both languages or its provider’s name, and every provider’s key can be entered', () => {
  const fields = SETTINGS_SECTIONS.flatMap(({ items }) => items);
  // A text that is missing comes back as its own key, which is how it is found. For a vendor's
  // credential the label may be a plain name, so its hint alone is checked.
  const wordless = [
    ...fields.flatMap(({ label, hint, vendor }) => (vendor ? [hint] : [label, hint])),
    ...SETTINGS_SECTIONS.map((one) => one.title),
  ].filter((key) => t(key, 'en') === key || t(key, 'zh-CN') === key);
  expect(wordless).toEqual([]);
  const entered = new Set(fields.map(({ key }) => key));
  const offered = PROVIDERS.options.map(({ value }) => PROVIDER_ENV_KEYS[value]).filter((key) => key !== undefined);
  expect(offered.filter((key) => !entered.has(key))).toEqual(['QWEN_API_KEY']); // comes with the subscription's sign-in
});

// A bound name loses its "custom:" and is then looked up. "constructor" is a property that every
// plain object inherits, so the lookup must ask for own entries; an unknown name is shown as it
// stands.
test.each([
  ['deepseek', 'DeepSeek'],
  ['custom:deepseek', 'DeepSeek'],
  ['custom:my-server', 'my-server'],
  ['custom:constructor', 'constructor'],
  ['custom', 'OpenAI-compatible server'],
  ['auto', 'Automatic'],
  ['not-in-the-table', 'not-in-the-table'],
])('the name of %s is %s', (provider, name) => expect(t(providerLabelKey(provider), 'en')).toBe(name));
