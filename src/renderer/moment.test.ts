/*
 * Checks how moments are worded in English and Chinese at the edges of neighbouring days and of
 * the year.
 */
import { expect, test } from 'vitest';
import { formatMoment } from './moment.ts';

/**
 * Noon on April 1, local time, as months count from 0; yesterday thus lies in another month.
 */
const NOW = new Date(2026, 3, 1, 12);

test.each([
  [new Date(2026, 3, 1, 0, 5), 'Today, 00:05', '今天 00:05'],
  [new Date(2026, 2, 31, 23, 59), 'Yesterday, 23:59', '昨天 23:59'],
  [new Date(2026, 3, 2, 7), 'Tomorrow, 07:00', '明天 07:00'],
  [new Date(2026, 2, 27, 18, 30), 'Mar 27, 18:30', '3月27日 18:30'],
  [new Date(2026, 3, 6, 9), 'Mon, Apr 6, 09:00', '4月6日周一 09:00'],
  [new Date(2025, 11, 31, 20), 'Dec 31, 2025, 20:00', '2025年12月31日 20:00'],
])('%s', (when, english, chinese) => {
  // One side passes milliseconds, the other an ISO string, so both kinds of input are covered.
  expect(formatMoment(when.getTime(), 'en', NOW)).toBe(english);
  expect(formatMoment(when.toISOString(), 'zh-CN', NOW)).toBe(chinese);
});

test('what is no time stays as it is', () => expect(formatMoment('soon', 'en')).toBe('soon'));
