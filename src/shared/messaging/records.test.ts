/*
 * Checks how typed lists become the comma-separated text that the engine reads, and that lists
 * stored earlier with other separators are mended and understood.
 */
import { expect, test } from 'vitest';
import { allowList, type MessagingPlatform, mendedLists, settingText } from './records.ts';

// Only keys ending in _ALLOWED_USERS or _ALLOWED_CHANNELS are split; the token in the last row is
// merely trimmed.
test.each([
  ['TELEGRAM_ALLOWED_USERS', ' ada， bob 、eve;; 7 ', 'ada,bob,eve,7'],
  ['DISCORD_ALLOWED_CHANNELS', '1；2', '1,2'],
  ['TELEGRAM_ALLOWED_USERS', ' ', ''],
  ['SLACK_BOT_TOKEN', ' a;b，c ', 'a;b，c'],
])('%s typed as "%s" is stored as "%s"', (key, typed, stored) => {
  expect(settingText(key, typed)).toBe(stored);
});

test('a list that the engine takes for one name is mended, and no other setting', () => {
  // "1, 2" stays because it has only plain commas, QQ_APP_ID because it is no list, and null
  // because nothing is stored.
  const values = { QQ_ALLOWED_USERS: 'ada，bob', QQ_ALLOWED_CHANNELS: '1, 2', QQ_APP_ID: 'a；b', QQ_SECRET: null };
  const env_vars = Object.entries(values).map(([key, value]) => ({ key, value }));
  expect(mendedLists({ env_vars } as MessagingPlatform)).toEqual({ QQ_ALLOWED_USERS: 'ada,bob' });
});

test('who was let in by a list with Chinese commas is known', () => {
  const env_vars = [{ key: 'QQ_ALLOWED_USERS', value: 'ada，bob' }];
  expect(allowList({ env_vars } as MessagingPlatform).userIds).toEqual(['ada', 'bob']);
});
