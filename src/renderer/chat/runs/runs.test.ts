import { describe, expect, test } from 'vitest';
import { nextRunAfterClose, type TabCloseOptions, tabCloseDecision } from './closing.ts';
import { mountedChatRuns, reconcileRecentRunIds } from './mounting.ts';
import { type ChatRun, isScratchRun, mintRun } from './run.ts';
import { tabTitle } from './tab-title.ts';
import { openSessionRunTransition, selectProfileRunTransition } from './transitions.ts';

const run = (runId: string, change: Partial<ChatRun> = {}): ChatRun => ({ ...mintRun('default'), runId, ...change });
const ids = (runs: readonly ChatRun[]) => runs.map((run) => run.runId).join('');
const tabs = () => ['a', 'b', 'c', 'd'].map((id) => run(id));

test.each([
  ['look at @file: C:\\a b\\c.txt', 'look at'],
  ['see (C:\\Users\\me\\a.txt) now', 'see () now'],
  ['one ![a cat](cat.png) two', 'one two'],
  ['Is 1/2 a path/name?', 'Is 1/2 a path/name?'],
  ['MEDIA: /tmp/x.png\nWhat is it?', 'What is it?'],
  ['<file name="a">\nall > of it\n</file>', ''],
  ['open /etc/hosts and ~/notes', 'open and'],
  ['/plain-words what is in /tmp', '/plain-words what is in'],
  ['mail me@file: yes', 'mail me@file: yes'],
  ['**注意：**看 `a.txt`', '注意：看 a.txt'],
])('title of %j', (text, title) => expect(tabTitle(text)).toBe(title));

describe('mounted pages', () => {
  test.each<[string, ChatRun[], string[], string[], number, string]>([
    ['active and the two active before', tabs(), ['d', 'a', 'c', 'b'], [], 2, 'acd'],
    ['never active: the last tabs', tabs(), ['d'], [], 2, 'bcd'],
    ['no room for idle ones', [run('a', { loading: true }), run('b'), run('c')], ['c', 'b'], [], 0, 'ac'],
    ['history would have to be read', [run('a', { sessionId: 's' }), run('b')], ['b', 'a'], [], 2, 'b'],
    ['history is still there', [run('a', { sessionId: 's' }), run('b')], ['b', 'a'], ['a'], 2, 'ab'],
    [
      'begun and not stored',
      [run('a', { draftOccupied: true }), run('b', { hasRows: true }), run('c')],
      ['c'],
      ['a', 'b'],
      0,
      'abc',
    ],
    ['begun before this page', [run('a', { draftOccupied: true }), run('b')], ['b'], [], 0, 'b'],
    ['history comes with it', [run('a', { sessionId: 's', seed: [] }), run('b')], ['b', 'a'], [], 2, 'ab'],
  ])('%s', (_, runs, recent, before, limit, expected) => {
    expect(ids(mountedChatRuns(runs, recent[0] ?? '', recent, new Set(before), [], limit))).toBe(expected);
  });

  test('the recent ones follow the tabs', () => {
    expect(reconcileRecentRunIds(['b', 'gone', 'c'], tabs(), 'c')).toEqual(['c', 'b']);
  });
});

describe('closing a tab', () => {
  const busy = { running: true, otherWork: true, queuedIds: [] };
  const waiting = { running: false, otherWork: false, queuedIds: ['1', '2'] };
  test.each<[string, Partial<ChatRun>, TabCloseOptions, object]>([
    ['nothing to lose', {}, {}, { single: 'direct', batch: true }],
    ['a restore under way', {}, { restoring: true }, { single: 'direct', restoring: true }],
    ['a turn runs', { loading: true }, { work: busy }, { single: 'confirm', stop: true }],
    ['another task runs', { loading: true }, { work: { ...busy, running: false } }, { single: 'confirm', stop: true }],
    ['messages wait', { loading: true }, { work: waiting }, { single: 'confirm', stop: false, queuedCount: 2 }],
    ['a message was just sent', {}, { work: { ...busy, running: false } }, { single: 'confirm', stop: true }],
    [
      'one was sent before the engine is heard',
      { closeUnknown: true },
      { work: busy },
      { single: 'confirm', stop: true },
    ],
    ['nobody knows', { loading: true, closeUnknown: true }, {}, { single: 'direct', stop: false }],
    ['another connection’s work', { loading: true }, { stopCurrent: false }, { single: 'direct', stop: false }],
    ['a draft', { draftOccupied: true }, {}, { single: 'confirm', discardDraft: true }],
  ])('%s', (_, change, options, expected) => {
    expect(tabCloseDecision(run('a', change), options)).toMatchObject(expected);
  });

  test('is refused while a close is under way, but for who carries it out', () => {
    const closing = run('a');
    closing.activity.closing = true;
    expect(tabCloseDecision(closing)).toMatchObject({ single: 'blocked', batch: false });
    expect(tabCloseDecision(closing, { reserved: true }).single).toBe('direct');
    closing.activity.backgroundClosed = true;
    expect(tabCloseDecision(closing, { reserved: true }).single).toBe('blocked');
  });

  test.each([
    ['b', 'b', 'c'],
    ['b', 'bc', 'd'],
    ['c', 'cd', 'b'],
    ['d', 'abcd', undefined],
    ['gone', 'a', 'b'],
  ])('after %s with %s closed comes %s', (active, closed, next) => {
    expect(nextRunAfterClose(tabs(), active, new Set(closed))?.runId).toBe(next);
  });
});

test('a closing run takes no work', () => {
  const { activity } = mintRun('default');
  expect(activity.claim()).toBe(true);
  activity.backgroundClosed = true;
  expect(activity.claim()).toBe(false);
});

describe('picking a profile', () => {
  const used = run('a', { title: 'Taxes' });
  test('keeps the active tab of that profile', () => {
    const runs = [used];
    expect(selectProfileRunTransition(runs, 'a', 'default')).toEqual({ activeRunId: 'a', runs });
  });
  test('gives it a blank active tab', () => {
    const { activeRunId, runs } = selectProfileRunTransition([run('b')], 'b', 'work');
    expect([activeRunId, runs.length, runs[0]?.profile]).toEqual(['b', 1, 'work']);
  });
  test('takes its blank tab, else makes one', () => {
    const blank = run('b', { profile: 'work' });
    expect(selectProfileRunTransition([used, blank], 'a', 'work').activeRunId).toBe('b');
    const { activeRunId, runs } = selectProfileRunTransition([used], 'a', 'work');
    expect(runs[1]).toMatchObject({ runId: activeRunId, profile: 'work' });
  });
});

test.each([
  ['default', 'nb'],
  ['work', 'abn'],
])('an opened conversation of profile %s gives %s', (profile, expected) => {
  const opened = run('n', { profile, sessionId: 's' });
  expect(ids(openSessionRunTransition([run('a'), run('b')], 'a', opened).runs)).toBe(expected);
});

test('a tab with a draft or work is no blank one', () => {
  const blank = run('a');
  expect(isScratchRun(blank)).toBe(true);
  expect(isScratchRun({ ...blank, draftOccupied: true })).toBe(false);
  expect(isScratchRun({ ...blank, hasRows: true })).toBe(false);
  blank.activity.dispatching = 1;
  expect(isScratchRun(blank)).toBe(false);
});
