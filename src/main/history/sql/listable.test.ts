import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createEngineStore, type EngineStore } from '../engine-store.fixture.ts';
import { listableSessionSql } from './listable.ts';

let home: string;
let store: EngineStore;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'history-'));
  store = createEngineStore(home);
});
afterEach(() => {
  store.close();
  rmSync(home, { recursive: true });
});

const listed = () =>
  (store.db.prepare(`SELECT id FROM sessions s WHERE ${listableSessionSql('s')} ORDER BY id`).all() as { id: string }[])
    .map((row) => row.id)
    .join(' ');

const compressed = { end_reason: 'compression', ended_at: 2000 };
const delegate = { model_config: '{"_delegate_from":"x"}' };
const branch = { model_config: '{"_branched_from":"x"}' };

test('a compressed chain is one conversation, branches are their own, helpers are none', () => {
  store.session('chain-1', compressed);
  store.session('chain-2', { ...compressed, parent_session_id: 'chain-1' });
  store.session('chain-3', { parent_session_id: 'chain-2' });
  store.session('chain-3-child', { ...delegate, parent_session_id: 'chain-3' });
  store.session('chain-3-tool', { source: 'tool', parent_session_id: 'chain-3' });
  store.session('branch', { ...branch, parent_session_id: 'chain-3' });
  store.session('fork', { end_reason: 'branched', ended_at: 2000 });
  store.session('fork-next', { parent_session_id: 'fork', started_at: 2000 });
  store.session('fork-early', { parent_session_id: 'fork', started_at: 1999 });
  store.session('orphan', { parent_session_id: 'gone' });
  expect(listed()).toBe('branch chain-3 fork fork-next');
});

test('with two ways on, a compressed conversation has no last segment', () => {
  store.session('root', compressed);
  store.session('a', { parent_session_id: 'root' });
  store.session('b', { ...branch, parent_session_id: 'root' });
  expect(listed()).toBe('b');
});

test('a damaged model_config hides no conversation', () => {
  store.session('damaged', { model_config: '{"route":' });
  store.session('sound', {});
  expect(listed()).toBe('damaged sound');
});

/** The rule told from the top: begin with what starts a conversation, then follow every compression. */
function listedFromTheTop(rows: SessionRow[]): string {
  const has = (row: SessionRow, marker: string) => row.model_config?.includes(marker) ?? false;
  const continuations = (parent: SessionRow) =>
    rows.filter((row) => row.parent_session_id === parent.id && row.source !== 'tool' && !has(row, '_delegate_from'));
  const reached = new Set(
    rows.filter((row) => {
      const parent = rows.find((other) => other.id === row.parent_session_id);
      const forked = parent?.end_reason === 'branched' && row.started_at >= (parent.ended_at ?? Number.NaN);
      const starts = row.parent_session_id === null || has(row, '_branched_from') || forked;
      return starts && !has(row, '_delegate_from');
    }),
  );
  for (const row of reached) {
    const [next, ...more] = continuations(row);
    if (row.end_reason === 'compression' && next && more.length === 0 && !has(next, '_branched_from'))
      reached.add(next);
  }
  return [...reached]
    .filter((row) => row.end_reason !== 'compression' || continuations(row).length === 0)
    .map((row) => row.id)
    .sort()
    .join(' ');
}

interface SessionRow {
  id: string;
  parent_session_id: string | null;
  source: string;
  model_config: string | null;
  started_at: number;
  ended_at: number | null;
  end_reason: string | null;
}

test('any tangle of sessions lists the same from below as from the top', () => {
  let state = 1;
  const random = (below: number) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return (state >> 8) % below;
  };
  const rows = Array.from({ length: 600 }, (_, n): SessionRow => {
    const reason = [null, 'compression', 'compression', 'compression', 'branched', 'tui_close'][random(6)] ?? null;
    return {
      id: String(n).padStart(3, '0'),
      // Mostly the row before, so that chains grow long; sometimes a later one, for cycles.
      parent_session_id: random(4) === 0 ? null : String(random(3) ? Math.max(0, n - 1) : random(600)).padStart(3, '0'),
      source: random(8) === 0 ? 'tool' : 'desktop',
      model_config: [null, '{}', '{}', '{"_delegate_from":"x"}', '{"_branched_from":"x"}'][random(5)] ?? null,
      started_at: random(100),
      ended_at: reason && random(10) > 0 ? random(100) : null,
      end_reason: reason,
    };
  });
  for (const { id, ...row } of rows) store.session(id, row);
  expect(listed()).toBe(listedFromTheTop(rows));
});
