/*
 * Checks the payload parsers with tables of small payloads and the result each should give.
 * Failure, progress and notice cases go through the same pairs of calls that turn a payload into
 * shown text. The rows mostly probe borders: zero against missing, blank text, letter case, and
 * near misses that must give nothing.
 */
import { beforeAll, expect, test } from 'vitest';
import { setLocale } from '../../../i18n/index.ts';
import { completionErrorMessage, completionFailed } from './completion.ts';
import { moaProgressText } from './moa.ts';
import { parseAgentNotice } from './notices.ts';
import { agentStatusProgressText, goalDisplayStatus, parseAgentStatus } from './status.ts';
import { addTurnUsage, usageFromPayload } from './usage.ts';

// The multi-agent cases compare real translated texts, so the language has to be fixed first.
beforeAll(() => setLocale('en'));

// Undefined in the second column means the payload counts as a success. The second row has the
// failure words in mid-sentence, and the third has a capitalised status.
test.each<[Record<string, unknown>, string | undefined]>([
  [{ status: 'completed', text: 'Fine.' }, undefined],
  [{ status: 'completed', text: 'An error code: 5 appeared.' }, undefined],
  [{ status: 'Failed', text: 'No luck' }, 'No luck'],
  [{ error: 'Error: HTTP 500' }, 'HTTP 500'],
  [{ ok: false }, 'Quorvel reported an error'],
  [{ text: 'Error: Error code: 429 - slow down' }, 'Error code: 429 - slow down'],
  [{ rendered: 'API call failed after 3 retries' }, 'API call failed after 3 retries'],
])('%j fails with %s', (payload, error) => {
  // The message is asked for only after a failure is found, since it would give a fallback text
  // for a success too.
  expect(completionFailed(payload) ? completionErrorMessage(payload) : undefined).toBe(error);
});

test('usage adds up, and its first named count holds, be it 0', () => {
  // The zero in `input` must win over the 120 in `prompt_tokens`, so the choice goes by presence,
  // not by truthiness.
  expect(usageFromPayload({ usage: { input: 0, prompt_tokens: 120, output: 5 } })).toMatchObject({ promptTokens: 0 });
  // A context size alone is no usage.
  expect(usageFromPayload({ usage: { context_max: 8000 } })).toBeNull();
  const turn = usageFromPayload({
    usage: { input: 100, output: 20, context_max: 8000, context_window_fallback: true },
  });
  // Counts add up: 50 + 100, 10 + 20, and 60 + 120 for the total. The cost stays 1 as the turn
  // names none, and `contextTokens` is the turn's own 100, not a sum.
  const before = { promptTokens: 50, completionTokens: 10, totalTokens: 60, cost: 1 };
  const after = { promptTokens: 150, completionTokens: 30, totalTokens: 180, cost: 1, contextTokens: 100 };
  expect(addTurnUsage(before, turn, [], false)).toEqual({ ...after, contextWindowTokens: 8000 });
  // The same turn with the last argument true lets the fallback flag through.
  expect(addTurnUsage(before, turn, [], true)).toMatchObject({ contextWindowFallback: true });
});

test('a notice without an id is known by its text; it stays unless its time is a number', () => {
  // The text is trimmed before it becomes the id, and a `ttl_ms` given as a string is ignored.
  expect(parseAgentNotice({ text: ' Hi ', level: 'FATAL', ttl_ms: '5' })).toEqual({
    id: 'agent:Hi',
    text: 'Hi',
    level: 'error',
    durationMs: null,
  });
  // `key` goes before `id` when both are there.
  expect(parseAgentNotice({ text: 'Hi', key: 'k', id: 'i', ttl_ms: 5 })).toMatchObject({ id: 'k', durationMs: 5 });
  expect(parseAgentNotice({ text: ' ' })).toBeUndefined();
});

// The resuming text is recognised only with the kind `process`. The overlong number isn't taken as
// a truncation, so its raw text stays.
test.each([
  [{ kind: 'process', text: 'Resuming interrupted turn…' }, 'chat.statusResumingInterrupted {}'],
  [{ kind: 'status', text: 'resuming interrupted turn' }, 'resuming interrupted turn'],
  [{ kind: 'compressing', text: 'x' }, 'chat.statusCompacting {}'],
  [
    { text: 'Context file RULES.md TRUNCATED: 12345 chars exceeds limit of 9000' },
    'chat.statusContextFileTruncated {"filename":"RULES.md","actualChars":"12,345","limitChars":"9,000"}',
  ],
  [{ text: 'Context file A TRUNCATED: 99999999999999999999 chars exceeds limit of 9' }, expect.stringMatching(/^Con/)],
  [{ kind: 'ready' }, ''],
  [{ kind: 'status', text: ' ' }, undefined],
])('the progress line for %j', (payload, text) => {
  const status = parseAgentStatus(payload);
  // Echoes key and values, so the rows show which message was chosen whatever the language.
  const t = (key: string, values = {}) => `${key} ${JSON.stringify(values)}`;
  expect(status && agentStatusProgressText(status, t)).toEqual(text);
});

// A verdict that contradicts the status, or a status not known, shows nothing.
test.each([
  ['paused', undefined, 'paused'],
  ['done', 'done', 'done'],
  ['done', 'continue', undefined],
  ['active', 'wait', 'waiting'],
  ['active', 'continue', 'continuing'],
  ['new', 'continue', undefined],
])('a goal %s with the verdict %s is %s', (status, verdict, shown) => {
  expect(goalDisplayStatus({ status, verdict })).toBe(shown);
});

test.each([
  ['moa.progress', { refs_done: 2, refs_total: 3, label: 'gpt' }, 'Multi-agent: reference models 2/3 · gpt'],
  ['moa.progress', { refs_done: 2 }, undefined],
  ['moa.phase', { phase: 'reference' }, 'Multi-agent: reference models'],
  ['moa.phase', { phase: 'other' }, undefined],
  ['moa.aggregating', { aggregator: 'gpt' }, 'Multi-agent: aggregating (gpt)'],
])('%s %j', (type, payload, text) => expect(moaProgressText(type, payload)).toBe(text));
