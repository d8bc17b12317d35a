/*
 * Feeds made-up counter samples into a ledger and checks what the reports built from it contain.
 * One ledger is changed in place from sample to sample, so the order of sampling, preparing and
 * acknowledging is what each case tests.
 */
import { expect, test } from 'vitest';
import { accumulate } from './accumulate.ts';
import { decode, fresh, type Ledger } from './document.ts';
import { acknowledge, prepare } from './outbox.ts';

const address = 'http://10.0.0.2:18500/v1';
/**
 * In Beijing this is already midnight of the next day, hence the date 2026-03-02 in the expected
 * row.
 */
const now = '2026-03-01T16:00:00.000Z';
const request = { serial: 'B1', now, device: {} };

/**
 * The billed URL ends in a slash and the route doesn't: usage is counted only if both come down to
 * the same address.
 */
function sample(ledger: Ledger, input: number, excludedAddresses: string[] = []): Ledger {
  const names = {
    session_id: 's',
    model: 'm',
    billing_provider: 'p',
    billing_base_url: `${address}/`,
    billing_mode: '',
    task: '',
  };
  const usage = [{ ...names, input_tokens: input, cache_read_tokens: 0, cache_write_tokens: 0, output_tokens: 0 }];
  accumulate(
    ledger,
    [{ profile: 'default', instance: '1', routes: [{ address, serial: 'B1' }], skills: [], usage, excludedAddresses }],
    now,
  );
  return ledger;
}
const after = (...counters: number[]) => counters.reduce((ledger, input) => sample(ledger, input), fresh('device'));

// In the last case 10 is below 100, so it adds nothing but replaces the baseline, and 15 then
// counts as 5.
test.each([
  ['the first sample counts nothing', [100], []],
  ['growth counts once', [100, 130, 130], [{ date: '2026-03-02', inputTokens: 30 }]],
  ['fallen counters are a new baseline', [100, 10, 15], [{ inputTokens: 5 }]],
])('%s', (_, counters, rows) => {
  expect(prepare(after(...counters), request).usage).toMatchObject(rows);
});

test("what is spent at an address that is also the user's own isn't the box's", () => {
  expect(prepare(sample(after(0), 9, [address]), request)).toMatchObject({
    usage: [],
    errors: [{ type: 'usage-address-shared' }],
  });
});

test('a report stays as it is until it is answered; what grew or was ignored follows', () => {
  const ledger = after(0, 10);
  // The copy keeps later changes to the ledger out of the comparison.
  const first = structuredClone(prepare(ledger, request));
  expect(prepare(sample(ledger, 25), request)).toEqual(first);
  acknowledge(ledger, 'B1', first.reportId, []);
  acknowledge(ledger, 'B1', prepare(ledger, request).reportId, [{ part: 'usage[0]', code: 'part-invalid' }]);
  const third = prepare(ledger, request);
  // Rows carry the day's total, not the growth since the last report: 10 and then 15 more make 25,
  // sent again because the box ignored that part.
  expect(third.usage).toMatchObject([{ inputTokens: 25 }]);
  acknowledge(ledger, 'B1', third.reportId, []);
  expect(ledger.pending.usage).toEqual([]);
});

test('an unanswered report without rows keeps no later usage back', () => {
  const ledger = after(0);
  prepare(ledger, request);
  expect(prepare(sample(ledger, 7), request).usage).toHaveLength(1);
});

test("another device's ledger is refused", () => {
  const bytes = Buffer.from(JSON.stringify(after(0, 5)));
  expect([decode(bytes, 'device')?.deviceId, decode(bytes, 'other')]).toEqual(['device', undefined]);
});
