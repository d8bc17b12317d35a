/*
 * Tests a session as a whole, on data roots made for each case: recovery from a half-done write,
 * journals that can't be decided, one operation at a time, and sessions that end in the middle.
 * Most compare the files before and after, because a refused or stopped operation must leave them
 * as they were.
 */
import { expect, test, vi } from 'vitest';
import { hello } from '../../../../peers/box/messages.ts';
import { boxRecord } from '../../../../peers/box/record.ts';
import { invalidateRootEpoch } from '../../roots/index.ts';
import { dataRoot } from '../office.fixture.ts';
import { pendingJournals } from './leftovers.ts';

const deviceBox = { address: '127.0.0.2', serialNumber: 'B1' };
const input = { hello: hello(boxRecord('127.0.0.2', 'B1')), deviceBox };
const JOURNAL = 'profiles/work/.intranet-config-transaction.json';

/** Killed between its two files. */
function halfDone(config = 'a: new\n', more = {}) {
  const images = (...texts: (string | null)[]) => texts.map((text) => text && btoa(text));
  const journal = {
    version: 3,
    profileKey: 'work',
    before: images('a: old\n', null),
    after: images('a: new\n', '{}'),
    ...more,
  };
  // By default `config.yaml` already holds its new text while the second file is missing, so
  // neither the old nor the new state is complete.
  return dataRoot({ 'profiles/work/config.yaml': config, [JOURNAL]: JSON.stringify(journal) });
}

test("a start stops the engines only for a journal, also another profile's", async () => {
  const { session, read } = halfDone();
  const retireRuntimes = vi.fn(() => true);
  // Engines that don't stop cleanly end the start before recovery, which leaves the journal for
  // the next two.
  expect(await session({ retireRuntimes: () => false }).start()).toBe('runtime-not-clean');
  // The elements are awaited in order: the first start recovers the journal, the second finds none
  // and so stops nothing.
  expect([await session({ retireRuntimes }).start(), await session({ retireRuntimes }).start()]).toEqual([
    'ready',
    'ready',
  ]);
  expect(retireRuntimes).toHaveBeenCalledOnce();
  expect(read('profiles/work/config.yaml')).toBe('a: old\n');
});

test.each([
  ['the user has edited the file since', 'a: mine\n', {}],
  ["it is another profile's", undefined, { profileKey: 'default' }],
  ['its images are damaged', undefined, { before: ['YTog b2xkCg==', null] }],
  ['`.env` is neither old nor new', undefined, { env: { before: 'a'.repeat(64), after: 'b'.repeat(64) } }],
])('a journal stays, refuses every change and stops no engine when %s', async (_, config, more) => {
  // An undefined `config` takes the default of `halfDone`, so those cases differ only in the
  // journal.
  const { root, session, files } = halfDone(config, more);
  const retireRuntimes = vi.fn(() => true);
  const [own, before] = [session({ retireRuntimes }), files()];
  const answers = [await own.start(), (await own.apply(input)).status, await own.disconnect('B1')];
  expect(answers).toEqual(Array(3).fill('recovery-required'));
  expect(files()).toEqual(before);
  // The journals are judged before the engines are stopped, so a hopeless one costs no running
  // work.
  expect(retireRuntimes).not.toHaveBeenCalled();
  expect(pendingJournals(root)).toEqual([`${root}/${JOURNAL}`]);
});

test('one operation at a time; a new session stops the old one, and waits for it', async () => {
  const { session, files } = dataRoot();
  // Stays open until the test resolves it, which holds the first apply at its admission.
  const admission = Promise.withResolvers<() => void>();
  const [release, beginUpdate] = [vi.fn(), vi.fn(() => admission.promise)];
  const [first, before] = [session({ beginUpdate }), files()];
  const applying = first.apply(input);
  await expect.poll(() => beginUpdate).toHaveBeenCalled();
  expect((await first.apply(input)).status).toBe('busy');

  session();
  const third = session();
  // Notes how often `release` had been called at the moment the start was done. A 1 proves that
  // the third session waited until the old operation had let go.
  const started = third.start().then((status) => [status, release.mock.calls.length]);
  // The old session is aborted at once, although its operation still hangs, and until that is over
  // the new one can't remember a box.
  expect([first.signal.aborted, third.rememberBox(deviceBox, deviceBox)]).toEqual([true, false]);
  setTimeout(() => admission.resolve(release), 50);
  expect(await started).toEqual(['ready', 1]);
  // The admission was granted after the abort, so the work never began, yet the release was still
  // called.
  expect((await applying).status).toBe('stopped');
  expect(files()).toEqual(before);
});

test('a data root that changes while the engines stop gets nothing', async () => {
  const { session, files } = dataRoot();
  const before = files();
  // The comparison makes the callback answer true, so the engines count as cleanly stopped. The
  // `stopped` below therefore comes from the ended epoch and not from a failed retirement.
  const own = session({ retireRuntimes: () => invalidateRootEpoch() === undefined });
  expect([(await own.apply(input)).status, own.signal.aborted]).toEqual(['stopped', true]);
  expect(files()).toEqual(before);
});

test('a lease that ends at any step of the write leaves all old, or all new', async () => {
  const results = new Set<string>();
  // Each round lets the session live for one more question, until the write gets through.
  for (let asked = 0; !results.has('committed'); asked += 1) {
    const { session, files } = dataRoot({ 'config.yaml': 'a: 1\n' });
    let left = asked;
    const before = files();
    // The lock is off for the first `asked` calls and on from then: with 2 it answers false,
    // false, true.
    const { status } = await session({ locked: () => left-- <= 0 }).apply(input);
    if (status !== 'committed') expect(files()).toEqual(before);
    results.add(status);
  }
  // A set keeps the order of first appearance, so this also fixes which answer comes as the lock
  // falls later and later.
  expect([...results]).toEqual(['stopped', 'blocked', 'failed', 'committed']);
});
