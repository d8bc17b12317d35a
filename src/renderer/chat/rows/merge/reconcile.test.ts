/*
 * Checks how the streamed rows of a conversation and the rows read back from the store are merged
 * into one transcript. Most cases are written as short strings: `rows` turns them into messages
 * for either side, the merge runs on both, and `short` writes the result in the same notation, to
 * be compared as text. The notation says nothing of ids and turn ids, so the cases that depend on
 * these build or patch their rows by hand. The last test checks by itself the comparison that
 * finds a text with gaps in the full one.
 */
import { expect, test } from 'vitest';
import { type BubbleMessage, type ChatMessage, createTurn } from '../../../conversation/index.ts';
import { isLossyChunkCopy } from './keys.ts';
import { reconcileAfterDbRefresh } from './reconcile.ts';

/** Rows in short: `Q text`, `A text`, `T callId`, `R callId`, `N notice`, `H thought`, `E text` of a turn that the engine began by itself; `✗` fails, `?` fails in doubt, `■` is stopped, `□` before any word, `~` stands aside, `0` has no answer. */
function rows(side: 'live' | 'db', lines: string): ChatMessage[] {
  return lines.split(' | ').map((line, index): ChatMessage => {
    // The content is matched lazily, so that a mark at the end is split from it: `A ■` has empty
    // content, and `Q hi 0` has the content `hi`. A text that itself ends in one of the marks
    // would lose it. The `s` flag lets the content span lines, as the prompt with files needs.
    const [, kind, content = '', mark = ''] = /^(\w) ?(.*?) ?([✗?■□~0]?)$/s.exec(line) ?? [];
    // The side is part of the id, so a live row and a stored one never pair by id here, but only
    // by what they say. A test that wants equal ids makes both from the same side.
    const id = `${side}-${index}`;
    // With `read` as the name of each tool, a call id such as `read:x` counts as made up and may
    // pair with a stored call by name alone.
    const tool = { id, role: 'agent', callId: content, name: 'read' } as const;
    if (kind === 'T') return { ...tool, kind: 'tool_call', args: '' };
    if (kind === 'H') return { id, role: 'agent', kind: 'reasoning', text: content };
    if (kind === 'R') return { ...tool, kind: 'tool_result', content: 'ok' };
    if (kind === 'N') return { id, role: 'agent', kind: 'process_notification', content };
    const marks: Record<string, Partial<BubbleMessage>> = {
      '✗': { error: 'failed' },
      '?': { error: 'lost', outcomeUnknown: true },
      '■': { interrupted: true },
      '□': { interrupted: true, localOnly: true },
      '~': { aside: {} },
      '0': { historyNoReply: true },
    };
    // Only live bubbles carry a turn id. Those of the user's turns share `t`, while each `E` row
    // gets one from its own index, so that two such rows are two turns.
    return {
      id,
      role: kind === 'Q' ? 'user' : 'agent',
      content,
      ...(side === 'live' && { turnId: kind === 'E' ? `engine-${index}` : 't' }),
      ...marks[mark],
    };
  });
}

function short(row: ChatMessage): string {
  if (row.kind === 'tool_call') return `T ${row.callId}`;
  if (row.kind === 'tool_result') return `R ${row.callId}`;
  if (row.kind === 'reasoning') return `H ${row.text}`;
  if (row.kind !== undefined) return `N ${'content' in row ? row.content : ''}`;
  // The doubt is asked for before the failure, because a `?` row has an error as well. A `□` row
  // comes back as `■`, since `short` doesn't look at `localOnly`.
  const mark = row.outcomeUnknown
    ? '?'
    : row.error
      ? '✗'
      : row.interrupted
        ? '■'
        : row.aside
          ? '~'
          : row.historyNoReply
            ? '0'
            : '';
  return [row.role === 'user' ? 'Q' : 'A', row.content, mark].filter(Boolean).join(' ');
}

// The columns are the name, the live rows, the stored rows and the merged ones. For the made-up
// call id, `read:x` pairs with the stored `c1` by tool name and takes over its id; `read:y` finds
// no stored call left and stays as it is.
test.each([
  ['a stop stands once, though it is recorded', 'Q a | T c1 | A ■', 'Q a | T c1 | A □', 'Q a | T c1 | A ■'],
  ['a stop stands once on what was said', 'Q a | A So ■', 'Q a | A So far ■', 'Q a | A So far ■'],
  [
    'a doubt goes once the answer is stored',
    'Q pay | A ?',
    'Q pay | T c1 | R c1 | A Paid',
    'Q pay | T c1 | R c1 | A Paid',
  ],
  ['half an answer becomes the whole', 'Q hi | A Hel ?', 'Q hi | A Hello', 'Q hi | A Hello'],
  ['a doubt stays, after what was done', 'Q pay | A ?', 'Q pay | A I pay | T c1', 'Q pay | A I pay | T c1 | A ?'],
  ['a doubt stays on words that were never stored', 'Q hi | A Hel ?', 'Q hi', 'Q hi | A Hel ?'],
  ['a failure stays, and once', 'Q hi | A So far ✗', 'Q hi | A So far | A ✗', 'Q hi | A So far ✗'],
  ['that no answer came stays', 'Q hi 0', 'Q hi', 'Q hi 0'],
  ['that no answer came goes with the answer', 'Q hi 0', 'Q hi | A Hello', 'Q hi | A Hello'],
  ['a stop stays', 'Q hi | A Par ■', 'Q hi | A Partial', 'Q hi | A Partial ■'],
  ['an answer stored in pieces stands once', 'Q hi | A one two', 'Q hi | A one | A two', 'Q hi | A one | A two'],
  ['a second "OK" that isn’t stored yet stays', 'Q OK | A a | Q OK', 'Q OK | A a', 'Q OK | A a | Q OK'],
  ['the answer stays with the "OK" that got it', 'Q OK | A ? | Q OK | A b', 'Q OK | A b', 'Q OK | A ? | Q OK | A b'],
  ['answers go under their questions', 'Q a | A ? | Q b | A ? | A B', 'Q a | A A | Q b | A B', 'Q a | A A | Q b | A B'],
  [
    'a turn of the engine’s own gets its notice',
    'Q a | A A | T c1 | A B',
    'Q a | A A | N done | T c1 | A B',
    'Q a | A A | N done | T c1 | A B',
  ],
  [
    'each turn of the engine’s own gets its notice, whatever became of the question above',
    'Q a | A □ | E one | H why | E two | Q b | A B',
    'N first | A one | N second | H why | A two | Q b | A B',
    'Q a | A ■ | N first | A one | N second | H why | A two | Q b | A B',
  ],
  [
    'of such turns that answer alike, that one is known again which was heard',
    'Q a | A ? | H why | E Done | E Done',
    'Q a | A A | N one | A Done | N two | H why | A Done | N three | A Done',
    'Q a | A A | N one | A Done | N two | H why | A Done | N three | A Done',
  ],
  [
    'a failure of the engine’s own turn stands below its notice',
    'Q a | A A | E ✗',
    'Q a | A A | N done',
    'Q a | A A | N done | A ✗',
  ],
  [
    'the rest of an answer, heard after a lost line below another question, goes to its own',
    'Q a | A ? | Q b | A ? | E A | E ■',
    'Q a | A A | Q b',
    'Q a | A A | Q b | A ■',
  ],
  ['files don’t hide a question', 'Q read | A ?', 'Q @file:"/a b"\n\nread\n@image:/c.png | A Done', 'Q read | A Done'],
  ['a made-up call id gives way', 'Q a | T read:x | T read:y | A A', 'Q a | T c1 | A A', 'Q a | T c1 | T read:y | A A'],
  [
    'steering leaves a result with its call',
    'Q a | T c1 | R c1 | Q b | A B',
    'Q a | T c1 | Q b | R c1 | A B',
    'Q a | T c1 | R c1 | Q b | A B',
  ],
  [
    'what was heard of an answer goes to where the user had steered it',
    'Q a | A Ha ?',
    'Q a | Q b | A Half b',
    'Q a | Q b | A Half b',
  ],
  [
    'a thought after the steering stands once',
    'Q a | A A | H so',
    'Q a | A A | Q b | H so it is | A B',
    'Q a | A A | Q b | H so it is | A B',
  ],
  ['a doubt stays while the steered turn goes on', 'Q a | A Ha ?', 'Q a | A Ha | Q b', 'Q a | A Ha ? | Q b'],
  [
    'a command keeps its place',
    'Q a | A ? | Q /help ~ | A help ~ | Q b',
    'Q a | A A',
    'Q a | A A | Q /help ~ | A help ~ | Q b',
  ],
  ['earlier history isn’t pulled in', 'Q b | A B', 'Q a | A A | Q b | A B', 'Q b | A B'],
])('%s', (_, live, stored, merged) => {
  const once = reconcileAfterDbRefresh(rows('live', live), rows('db', stored));
  expect(once.map(short).join(' | ')).toBe(merged);
  // Merging the result with the same store again must change nothing, for endings and notices
  // would otherwise pile up with each refresh.
  expect(reconcileAfterDbRefresh(once, rows('db', stored)).map(short).join(' | ')).toBe(merged);
  expect(new Set(once.map((row) => row.id)).size).toBe(once.length);
});

test.each([
  ['Q hi', 'Q hi 0'],
  ['Q hi | A Hello', 'Q hi | A Hello'],
])('a question that was read without an answer says so until there is one: %s', (stored, merged) => {
  // Both sides are made as `db`, so the question has the same id in each. The merge then takes the
  // stored row, and carries the mark over only while the record has no answer.
  const again = reconcileAfterDbRefresh(rows('db', 'Q hi 0'), rows('db', stored));
  expect(again.map(short).join(' | ')).toBe(merged);
});

test('thoughts of the engine’s own turns in a conversation that was opened again stand once', () => {
  const stored = rows('db', 'Q a | A Done | N one | H why | A Done | N two | A Done');
  // The first two rows are the stored objects themselves, as after reading a history; the rest was
  // streamed and has live ids. The two equal answers must each find a record of their own.
  const heard = [...stored.slice(0, 2), ...rows('live', 'H why | E Done | E Done')];
  expect(reconcileAfterDbRefresh(heard, stored).map(short)).toEqual(stored.map(short));
});

test('a step of the engine’s own turn whose line was lost stands once, though an earlier one had its id', () => {
  // `rows` gives tool calls no turn id, so the second `c1` is put by hand into the turn of the `E`
  // row at index 4.
  const live = rows('live', 'Q a | T c1 | A A | T c1 | E ?').map((row) =>
    row.id === 'live-3' ? { ...row, turnId: 'engine-4' } : row,
  );
  const stored = rows('db', 'Q a | T c1 | A A | N one | T c1 | R c1 | A B');
  expect(reconcileAfterDbRefresh(live, stored).map(short)).toEqual(stored.map(short));
});

test('a failure that was read from the store stays when the store is read again', () => {
  const stored = rows('db', 'Q a | A ✗ | Q b | A B');
  expect(reconcileAfterDbRefresh(stored, stored).map(short)).toEqual(stored.map(short));
});

test('the result of a step that the user allowed stays with it, above their word', () => {
  // `isDecision` knows such a word by its id, not by its text. With a plain id, `/approve` would
  // begin an exchange of its own.
  const live = rows('live', 'Q a | T c1 | Q /approve | A B').map((row) =>
    row.id === 'live-2' ? { ...row, id: createTurn('user-approve').userId } : row,
  );
  const merged = reconcileAfterDbRefresh(live, rows('db', 'Q a | T c1 | R c1 | A B'));
  expect(merged.map(short)).toEqual(['Q a', 'T c1', 'R c1', 'Q /approve', 'A B']);
});

test('rows that both have keep their live ids, so that nothing jumps', () => {
  const merged = reconcileAfterDbRefresh(
    rows('live', 'Q a | T c1 | A Hel ?'),
    rows('db', 'Q a | T c1 | R c1 | A Hello'),
  );
  // The answer says `Hello` under the id of the `Hel` that was heard; the result, which only the
  // store has, keeps the store's id.
  expect(merged.map((row) => row.id)).toEqual(['live-0', 'live-1', 'db-2', 'live-2']);
});

// The first text matches up to `look `, then goes on at `then`. The second has 11 characters, one
// below the least length. The third finds `then answer` at the end of the full text, and nothing
// after it for the rest.
test.each([
  ['First I look then answer', true],
  ['First I loo', false],
  ['then answer First I look', false],
])('a lossy copy: %s', (partial, is) => {
  expect(isLossyChunkCopy(partial, 'First I look at it, and then answer')).toBe(is);
});
