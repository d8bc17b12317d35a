/*
 * Pins how a question's kind is settled: a known name is taken, and otherwise the choices decide
 * between an approval and a plain question.
 */
import { expect, test } from 'vitest';
import { questionOf } from './engine-events.ts';

test.each([
  ['an older engine’s request for leave', { choices: ['once', 'deny'] }, 'approval'],
  ['an agent’s own question with such a choice', { choices: ['once', 'deny', 'always'] }, 'question'],
  ['a kind that is not known', { kind: 'toString', choices: [] }, 'question'],
  ['a password', { kind: 'sudo' }, 'sudo'],
])('%s', (_, payload, kind) => expect(questionOf(payload).kind).toBe(kind));
