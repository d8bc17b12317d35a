/*
 * Runs the readiness hooks against a stubbed bridge whose answers the tests settle by hand.
 * `openChat` collects the pending checks, so a test can answer them late, out of order or with a
 * failure and read whether the chat still counts as ready. The last test renders these hooks
 * beside the model hook and makes sure that the bridge isn't asked the same thing twice.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { createSwitchBarrier, useChatModel } from '../route/index.ts';
import { ChatRunActivity } from '../runs/index.ts';
import {
  type ChatReadinessResult,
  readManagedRelayFlag,
  signalChatReadinessInvalidated,
  useChatReadiness,
  useManagedRelayFlag,
} from './index.ts';

const missing: ChatReadinessResult = { ok: false, code: 'MISSING_API_KEY' };

/** A chat whose checks are answered by hand, in any order. */
function openChat() {
  // In the order they were asked: 0 comes from mounting, and a change of model or a signal adds
  // the next.
  const checks: PromiseWithResolvers<ChatReadinessResult>[] = [];
  const { tell } = stubApi({
    validateChatReadiness() {
      const check = Promise.withResolvers<ChatReadinessResult>();
      checks.push(check);
      return check.promise;
    },
  });
  const { result, rerender } = renderHook(
    (model: string) => useChatReadiness({ provider: 'custom', model, baseUrl: 'http://127.0.0.1/v1' }),
    { initialProps: 'a' },
  );
  const answer = (index: number, value: ChatReadinessResult) => act(async () => checks[index]?.resolve(value));
  return { checks, tell, answer, choose: rerender, ready: () => result.current.ok };
}

test('a chat is ready until its present model’s check says otherwise', async () => {
  const { answer, choose, ready } = openChat();
  expect(ready()).toBe(true);
  await answer(0, missing);
  expect(ready()).toBe(false);
  choose('b');
  expect(ready()).toBe(true);
  choose('a');
  // Check 1 belongs to model b, which is no longer chosen, so its answer is dropped. What check 0
  // said about a was forgotten when b was chosen.
  await answer(1, missing);
  expect(ready()).toBe(true);
});

test('only the latest of several checks counts, and a check that fails stops nobody', async () => {
  const { answer, checks, tell, ready } = openChat();
  act(signalChatReadinessInvalidated);
  act(() => tell('onConnectionConfigChanged', {}));
  // Three checks are open by now: 0 from mounting, 1 from the signal, 2 from the bridge. Answer 1
  // comes after answer 2 and must not replace it.
  await answer(2, missing);
  await answer(1, { ok: true });
  expect(ready()).toBe(false);
  act(() => tell('onChatReadinessInvalidated'));
  // A rejected check counts as ready, so it also clears the earlier `missing`.
  await act(async () => checks[3]?.reject(new Error('not-available')));
  expect(ready()).toBe(true);
});

test.each([
  ['a new chat', null],
  ['a stored one', 'talk'],
])('%s asks for each thing once, in whatever order the answers come', async (_, initialSessionId) => {
  const route = { provider: 'custom', model: 'm', baseUrl: 'http://127.0.0.1/v1' };
  const library = Promise.withResolvers<unknown>();
  const own = Promise.withResolvers<unknown>();
  const { asked } = stubApi({
    getModelConfig: () => route,
    listModels: () => library.promise,
    getSessionModelOverride: () => own.promise,
    getModelContextAccount: () => ({ choices: [], menuProviders: [], token: '' }),
  });
  const input = { profile: 'work', initialSessionId, sessionId: initialSessionId, activity: new ChatRunActivity() };
  const barrier = createSwitchBarrier();
  renderHook(() => {
    const model = useChatModel({
      ...input,
      barrier,
      isUntouched: () => true,
      answering: false,
      answers: () => undefined,
    });
    useChatReadiness(
      { profile: 'work', modelOverride: model.session.override ?? undefined, ...model.route },
      model.routeKnown,
    );
    useManagedRelayFlag();
  });
  // Asks while the hook's own first refresh is under way. Both must share one question, or the
  // last expectation finds a duplicate.
  void readManagedRelayFlag();
  await act(async () => {});
  await act(async () => library.resolve([{ ...route, id: 'm', name: 'm', createdAt: 0 }]));
  await act(async () => own.resolve({ ...route, model: 'own' }));
  const questions = asked.mock.calls.map((question) => JSON.stringify(question));
  expect(questions.filter((question) => question.includes('validateChatReadiness'))).toHaveLength(1);
  expect(questions).toEqual([...new Set(questions)]);
});
