/*
 * Pins down the rules for money and dates in billing and top-ups: Beijing days, valid ranges, how
 * costs read, what is summed, which amounts may be typed, and how payment codes and expiry times
 * are treated. The functions are called directly with fixed values, without rendering anything.
 */
import { expect, test } from 'vitest';
import { billingPresetRange, billingRangeError } from '../../shared/billing/days.ts';
import { yuanText } from './balance.ts';
import { costText, topUpsWithin } from './bills/figures.ts';
import { wholeYuan } from './top-up/amounts.tsx';
import { qrImageSource, resolveExpiresAt } from './top-up/pending-order.ts';

// Beijing is eight hours ahead of UTC, so at this moment it is already 07:30 on 1 February there.
// The month therefore starts and ends on that day, as it runs only up to today.
test.each([
  ['today', '2025-02-01', '2025-02-01'],
  ['yesterday', '2025-01-31', '2025-01-31'],
  ['month', '2025-02-01', '2025-02-01'],
  ['last', '2025-01-01', '2025-01-31'],
] as const)('at 23:30 UTC on 31 January, "%s" goes by Beijing', (preset, from, to) => {
  expect(billingPresetRange(preset, Date.parse('2025-01-31T23:30Z'))).toMatchObject({ from, to });
});

// 2024 is a leap year and 2025 isn't, so 29 February is valid in the first alone. Reversed days
// get the same error as impossible ones.
test.each([
  [{ from: '2024-02-29', to: '2024-02-29' }, undefined],
  [{ from: '2025-02-29', to: '2025-03-01' }, 'invalid-date-range'],
  [{ from: '2025-01-01', to: '2025-13-01' }, 'invalid-date-range'],
  [{ from: '2025-03-10', to: '2025-03-01' }, 'invalid-date-range'],
  [{ from: '2025-03-01', to: '2025-03-01', timeZone: 'UTC' }, 'invalid-time-zone'],
])('the range %o', (range, error) => expect(billingRangeError(range)).toBe(error));

// Where there is exact text the number 9 beside it must not show through.
test.each([
  ['1.234500', 9, '¥1.2345'],
  ['10.000000', 9, '¥10.00'],
  ['-0.000000', 0, '¥0.00'],
  [undefined, 0.004, '¥0.004000'],
  [undefined, -1e-9, '¥0.000000'],
  [undefined, Number.NaN, '—'],
])('a cost of %s, %d reads %s', (exact, yuan, text) => expect(costText(exact, yuan)).toBe(text));

test('only what was credited within the period is added up', () => {
  // 16:30 UTC is 00:30 on 1 February in Beijing, just inside the period; the record at 15:30 UTC
  // falls on 31 January and is left out.
  const paid = { id: '', channel: 'wechat', status: 'credited', createdAt: Date.parse('2025-01-31T16:30Z') } as const;
  const records = [
    { ...paid, amountYuan: 0.1 },
    { ...paid, amountYuan: 0.2 },
    { ...paid, amountYuan: 5, createdAt: null },
    { ...paid, amountYuan: 7, createdAt: Date.parse('2025-01-31T15:30Z') },
    { ...paid, amountYuan: 9, status: 'refunded_full' as const },
  ];
  const ledger = topUpsWithin(records, { from: '2025-02-01', to: '2025-02-28' });
  // Only 0.1 and 0.2 yuan are summed, as 30 fen. The undated 5 is flagged but not added, and the 9
  // counts as a refund.
  expect(ledger).toMatchObject({ creditedFen: 30, hasUndated: true, refunded: 1 });
});

test('a top-up without its amount gives no sum', () => {
  // Parsed JSON is untyped, which lets a null amount past the compiler.
  const records = JSON.parse('[{"status":"credited","createdAt":0,"amountYuan":null}]');
  const { creditedFen } = topUpsWithin(records, { from: '1970-01-01', to: '1970-01-01' });
  expect([yuanText(records[0].amountYuan), yuanText(creditedFen / 100)]).toEqual(['—', '—']);
});

// A comma is accepted as a thousands separator only, and fractions, zero and empty input give NaN.
// `toBe` compares with `Object.is`, so NaN matches NaN.
test.each([
  ['20', 20],
  ['1,000', 1000],
  ['20.00', 20],
  ['20.50', Number.NaN],
  ['20,50', Number.NaN],
  ['1.2.3', Number.NaN],
  ['0', Number.NaN],
  ['', Number.NaN],
])('"%s" as a top-up asks for %d yuan', (typed, yuan) => expect(wholeYuan(typed)).toBe(yuan));

test('a payment code is never fetched from elsewhere', () => {
  expect(qrImageSource('https://example.com/code.png')).toBeUndefined();
});

test('an expiry of over a day is not believed', () => {
  // The expiry lies 25 hours after the server's time, so it gives way to five minutes: 1000 +
  // 300_000.
  expect(resolveExpiresAt({ expiresAt: 25 * 3_600_000, serverNow: 0 }, 1000)).toBe(301_000);
});
