/*
 * Checks the waits of `fetchWithRetries` when the answer never changes; the injected wait only
 * records milliseconds, so each list holds the delays used up before that answer is returned.
 */
import { expect, test } from 'vitest';
import { fetchWithRetries, type TokenAnswer } from './fetch-token.ts';

test.each<[TokenAnswer, boolean, number[]]>([
  ['handle-not-ready', false, [800, 2000, 5000, 8000, 12000]],
  ['handle-not-ready', true, []],
  [null, true, [2000, 8000]],
  ['login-required', false, []],
])('always answered %s, holding a token: %s', async (answer, hasToken, expected) => {
  const waits: number[] = [];
  const last = await fetchWithRetries(
    async () => answer,
    { hasToken, isCurrent: () => true },
    async (ms) => waits.push(ms),
  );
  expect([last, waits]).toEqual([answer, expected]);
});
