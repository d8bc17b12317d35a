/*
 * Checks the order in which fateOf weighs its traces. A completed turn outranks `left`, except for
 * a joined message, and `left` outranks the turn's own `inDoubt`.
 */
import { expect, test } from 'vitest';
import { type ChatTurn, createTurn } from '../rows/index.ts';
import { type Fate, fateOf, type Traces } from './fate.ts';

test.each<[Fate, Partial<ChatTurn> | undefined, Omit<Traces, 'turn'>?]>([
  ['waiting', undefined],
  ['leaving', {}],
  ['sent', { sentAt: 5 }],
  ['joined', { sentAt: 5 }, { joined: true }],
  ['stored', { status: 'completed' }],
  ['stored', { status: 'completed' }, { left: 'returned' }], // The answer came after all.
  ['stored', { status: 'completed' }, { joined: true }],
  ['in-doubt', { status: 'completed' }, { joined: true, left: 'in-doubt' }], // No receipt came.
  ['begun', { sentAt: 5 }, { begun: true }],
  ['stored', { status: 'interrupted' }, { begun: true }],
  ['stopped', { status: 'interrupted' }],
  ['stopped', { status: 'failed' }, { joined: true }],
  ['failed', { status: 'failed' }],
  ['in-doubt', { status: 'failed', inDoubt: true }],
  ['in-doubt', { status: 'interrupted', inDoubt: true }, { joined: true }],
  ['in-doubt', undefined, { left: 'in-doubt' }],
  ['returned', { status: 'failed', inDoubt: true }, { left: 'returned' }],
])('%s: %o %o', (fate, turn, traces = {}) => {
  // The row's fields are laid over a fresh user turn, so `{}` is a turn as createTurn makes it.
  // With `undefined` the key is left out altogether, which is how a message that still waits
  // looks.
  expect(fateOf({ ...traces, ...(turn && { turn: { ...createTurn('user'), ...turn } }) })).toBe(fate);
});
