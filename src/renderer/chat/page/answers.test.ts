/*
 * Checks by a mocked clock when words count as an answer: the stub's question appears between two
 * calls of look(), and isAsked() then judges typed or spoken words against that moment.
 */
import { expect, test, vi } from 'vitest';
import { createAnswers } from './answers.ts';

/** Milliseconds after the question came; a negative time is before it. */
test.each<[string, { typing?: boolean; sentAt: number; saidAt?: number }, boolean]>([
  ['typed once it stood there', { sentAt: 100 }, true],
  ['typed before it, and sent as it came', { typing: true, sentAt: 100 }, false],
  ['typed before it, and sent when it could be read', { typing: true, sentAt: 600 }, true],
  ['said before it, and understood later', { sentAt: 3000, saidAt: -500 }, false],
  ['said after it', { sentAt: 5000, saidAt: 2000 }, true],
])(
  'the agent’s question takes only what can be meant for it: words %s',
  (_, { typing = false, sentAt, saidAt }, is) => {
    let now = 10_000;
    vi.spyOn(performance, 'now').mockImplementation(() => now);
    const asked = { question: null as string | null };
    const answers = createAnswers({
      composer: () => null,
      transport: () => ({ view: () => asked }),
      legacy: { view: { get: () => ({ questions: [] }) } },
      isTyping: () => typing,
    } as unknown as Parameters<typeof createAnswers>[0]);
    answers.look();
    expect(answers.isAsked()).toBe(false);
    asked.question = 'q';
    answers.look();
    now += sentAt;
    // The question is unchanged, so this keeps its arrival at 10,000; a fresh stamp would turn the
    // 600 ms case false.
    answers.look();
    // For saidAt -500 the speech began at 9,500, before the question, so the 3,000 ms until
    // sending don't help.
    expect(answers.isAsked(saidAt === undefined ? undefined : 10_000 + saidAt)).toBe(is);
  },
);
