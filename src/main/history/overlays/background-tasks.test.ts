/*
 * Runs the record of background tasks against real SQLite files in a temporary home: ownership,
 * answers, deletion, the fallback file and an older schema. The environment points the code to a
 * fresh home before each test, and the helpers fix profile and defaults so that a test names only
 * what it varies. Within a test the order counts, because each step builds on the rows or files
 * that the earlier ones left.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { HistoryItem } from '../../../shared/history/items.ts';
import {
  deleteProfileSessionBackgroundExchanges,
  loadProfileSessionBackgroundExchanges,
  persistSessionBackgroundExchange,
} from './exchanges.ts';
import { mergeSessionBackgroundExchanges } from './merge-exchanges.ts';
import { loadProfileSessionBackgroundTaskIds } from './task-ids.ts';
import { getProfileSessionBackgroundTaskState, persistSessionBackgroundTaskOwnership } from './task-ownership.ts';

let home: string;
let sidecar: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'sidecar-'));
  // Known to the tests so that they can put a directory or an old database in its place before the
  // code opens it.
  sidecar = join(home, 'desktop-session-overlays.db');
  vi.stubEnv('OSTREL_HOME', home);
  // The code logs failures that it turns into a plain false or an empty list, and some tests
  // provoke them.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

/**
 * The default question is padded, so that the stored 'why?' also proves the trimming.
 */
const own = (parent: string, task = 'task', question = ' why? ') =>
  persistSessionBackgroundTaskOwnership(parent, task, question, 'default');
const store = (parent: string, change = {}) =>
  persistSessionBackgroundExchange(
    parent,
    { taskId: 'task', question: 'q', answer: 'a', afterMessageId: 0, ...change },
    'default',
  );
const state = () => getProfileSessionBackgroundTaskState('task', 'default');
const exchanges = (parent: string) => loadProfileSessionBackgroundExchanges(parent, 'default');

test('a task belongs to one conversation, from its start to its answer', () => {
  // A blank question is refused and must leave no ownership behind.
  expect(own('parent', 'task', '  ')).toBe(false);
  expect(state()).toMatchObject({ owned: false });
  expect(own('parent')).toBe(true);
  // Readable and writable for the owner alone; Windows has no such mode bits to check.
  if (process.platform !== 'win32') expect(statSync(sidecar).mode & 0o777).toBe(0o600);
  expect(state()).toEqual({
    completed: false,
    owned: true,
    parentDeleted: false,
    parentSessionId: 'parent',
    question: 'why?',
  });
  expect([...loadProfileSessionBackgroundTaskIds('default')]).toEqual(['task']);
  // The task is already owned by 'parent', so another conversation can't store its answer.
  expect(store('stranger')).toBe(false);
  expect(store('parent', { afterMessageId: 1.5 })).toBe(false);
  expect(store('parent')).toBe(true);
  expect(store('parent', { answer: 'better' })).toBe(true);
  // The first row has id 1, so its question gets -600_000_000 - 2 × 1 and its answer one less. The
  // second answer updated that row in place, hence a single exchange.
  expect(exchanges('parent')).toMatchObject([
    { items: [{ id: -600_000_002 }, { id: -600_000_003, content: '[bg task] better' }] },
  ]);
  expect(state()).toMatchObject({ completed: true });
});

test('what an earlier run asked and nobody answered stands where it was asked', () => {
  own('parent');
  expect(exchanges('parent')).toEqual([]); // its answer may still come
  // Dates the question back to second 15, which is before this process began. It is then placed at
  // 16, between the messages at 10 and 20.
  const db = new DatabaseSync(sidecar);
  db.exec('UPDATE desktop_background_task_ownership SET created_at = 15');
  db.close();
  const message = (id: number): HistoryItem => ({ kind: 'user', id, content: `m${id}`, timestamp: id });
  const items = mergeSessionBackgroundExchanges([message(10), message(20)], exchanges('parent'));
  expect(items.map((item) => Reflect.get(item, 'content'))).toEqual(['m10', '💭 why?', 'm20']);
  // With an answer, the task leaves the unanswered questions and appears as one exchange, not as
  // two.
  store('parent');
  expect(exchanges('parent')).toMatchObject([{ items: [{}, { content: '[bg task] a' }] }]);
});

test('the answer of a deleted conversation’s task is dropped', () => {
  own('parent');
  deleteProfileSessionBackgroundExchanges([' parent ', 'parent', ''], 'default');
  // True means that the answer is dealt with, not that it is stored.
  expect(store('parent')).toBe(true);
  expect(exchanges('parent')).toEqual([]);
  expect(state()).toMatchObject({ completed: false, parentDeleted: true });
  // The id stays known, so the task can still be recognised as one of the background.
  expect([...loadProfileSessionBackgroundTaskIds('default')]).toEqual(['task']);
});

test('a conversation of which a copy was deleted still has its answers', () => {
  // The deletion comes before the task starts, so the new ownership must not inherit it.
  deleteProfileSessionBackgroundExchanges(['parent'], 'default');
  own('parent');
  expect(state()).toMatchObject({ parentDeleted: false });
  expect(store('parent')).toBe(true);
  expect(exchanges('parent')).toHaveLength(1);
});

test('without its database a task is recorded in a file, until the database is back', () => {
  // A directory where the database file belongs makes opening fail.
  mkdirSync(sidecar);
  expect(own('parent')).toBe(true);
  // The file, too, allows a task only one owner.
  expect(own('stranger')).toBe(false);
  expect(() => loadProfileSessionBackgroundTaskIds('default')).toThrow('Failed to open');
  rmSync(sidecar, { recursive: true });
  expect(state()).toMatchObject({ owned: true, parentSessionId: 'parent' });
  // After this the record lies in the database, and the file must list no task any more.
  expect(own('parent')).toBe(true);
  const file = join(home, 'desktop', 'background-task-ownership-fallback.json');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ version: 1, tasks: {} });
  // Broken JSON has to surface as an error, not pass for a list without tasks.
  writeFileSync(file, '{');
  expect(() => loadProfileSessionBackgroundTaskIds('default')).toThrow('Failed to load');
});

test('a task that only the file knows stays hidden when its conversation is deleted', () => {
  mkdirSync(sidecar);
  own('parent');
  own('other', 'second');
  // The call throws because the sidecar can't be opened, but it has marked the parent in the file
  // before that.
  expect(() => deleteProfileSessionBackgroundExchanges(['parent'], 'default')).toThrow('Failed to open');
  own('other', 'second', 'why now?'); // Writes the file anew.
  rmSync(sidecar, { recursive: true });
  expect([...loadProfileSessionBackgroundTaskIds('default')]).toEqual(['task', 'second']);
  // The mark survived the rewriting of the file and the return of the database, and the question
  // is gone.
  expect(state()).toMatchObject({ owned: true, parentDeleted: true, question: null });
});

test('a database of an earlier release is brought up to date', () => {
  // The old table has no `after_message_id`, and there is no table of ownership at all.
  const db = new DatabaseSync(sidecar);
  db.exec(`CREATE TABLE desktop_session_background_exchanges (id INTEGER PRIMARY KEY AUTOINCREMENT,
    session_id TEXT NOT NULL, task_id TEXT NOT NULL, question TEXT NOT NULL, answer TEXT NOT NULL,
    created_at REAL NOT NULL DEFAULT 5, updated_at REAL NOT NULL DEFAULT 6, UNIQUE (session_id, task_id));
    INSERT INTO desktop_session_background_exchanges (session_id, task_id, question, answer) VALUES ('old', 'then', 'q', 'a');`);
  db.close();
  // Without a stored anchor the exchange goes to the end, which is -1.
  expect(exchanges('old')).toMatchObject([{ afterMessageId: -1 }]);
  // The first write upgrades the schema, after which the old answer also counts as a completed
  // task of its conversation.
  expect(store('parent')).toBe(true);
  expect(getProfileSessionBackgroundTaskState('then', 'default')).toMatchObject({
    parentSessionId: 'old',
    completed: true,
  });
});

test('a damaged store of the engine is not blamed on the record of tasks', () => {
  expect(own('parent')).toBe(true);
  // Only the engine's store is damaged; the sidecar that holds the task is intact, and the error
  // has to say so.
  writeFileSync(join(home, 'state.db'), 'no database at all '.repeat(100));
  expect(() => loadProfileSessionBackgroundTaskIds('default')).toThrow('history-ruined');
});
