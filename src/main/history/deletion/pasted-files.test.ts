/*
 * Runs deletions against two real stores, the default profile's and that of "work", and looks at
 * which pasted files are still on the disk. Pasted files are shared by all profiles, so a mention
 * in either store has to keep one.
 */
import { existsSync, mkdirSync, rmSync, symlinkSync, utimesSync } from 'node:fs';
import { dirname } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { attachmentHandlers } from '../../attachments/index.ts';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { createEngineStore, type EngineStore } from '../engine-store.fixture.ts';
import { closeDbConnection, erasePastedWith, settleHistory } from '../index.ts';
import { openHistoryPage } from '../page.fixture.ts';

const home = useTestHome();
const paste = (sessionId: string, name: string) => attachmentHandlers['stage-attachment'](sessionId, name, 'QUFB');
const page = openHistoryPage();
let [own, others] = [] as unknown as [EngineStore, EngineStore];

beforeEach(() => {
  mkdirSync(home.path('profiles/work'), { recursive: true });
  [own, others] = [createEngineStore(home.path('.')), createEngineStore(home.path('profiles/work'))];
  // Vitest runs the returned function after each test. Background work must settle before the
  // stores close under it; a test may have closed one itself.
  return async () => {
    await settleHistory();
    closeDbConnection();
    for (const { db } of [own, others]) if (db.isOpen) db.close();
  };
});

/** Says `words` in a conversation. */
const say = (store: EngineStore, id: string, words: string) => store.message(store.session(id), 'user', words);

test('a pasted file goes with the last message that names it, whoever’s that is', async () => {
  const [alone, branched, copied, unsent] = [
    await paste('talk', 'a.pdf'),
    await paste('talk', 'b.pdf'),
    await paste('', 'c.pdf'),
    await paste('talk', 'd.pdf'),
  ];
  const left = () => [alone, branched, copied, unsent].map(existsSync);
  say(own, 'talk', [alone, branched, copied].join());
  // Writes the path with doubled backslashes inside quotes, as a Windows path looks in JSON; it
  // must still be recognised.
  say(own, 'branch', `"${JSON.stringify(branched).replaceAll('/', '\\\\')}"`);
  // The same file under another root: the mention must count although the beginning of the path
  // differs.
  say(others, 'copy', copied.replace(home.path('.'), '/where/it/was/before'));
  await page['delete-session']('talk');
  // The first goes since only "talk" named it, the last since it was pasted into "talk" and never
  // sent. The branch and the other profile keep the two between.
  expect(left()).toEqual([false, true, true, false]);
  await page['delete-session']('branch');
  expect(left()).toEqual([false, false, true, false]);
  await settleHistory();
  // By now only the store of "work" names the third file, so its names must be gathered before the
  // callback removes that store.
  await erasePastedWith('work', async () => {
    others.close();
    rmSync(home.path('profiles/work'), { recursive: true });
  });
  expect(left()).toEqual([false, false, false, false]);
});

test.each<[string, () => void]>([
  ['is damaged', () => home.write('profiles/other/state.db', 'no store')],
  ['lies on a disk that isn’t there', () => symlinkSync('/nowhere/agent', home.path('profiles/other'))],
])('while a store %s, nobody knows what it names', async (_, arrange) => {
  const pasted = await paste('talk', 'a.pdf');
  say(own, 'talk', pasted);
  arrange();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await page['delete-session']('talk');
  expect(existsSync(pasted)).toBe(true);
});

test('what was pasted long ago goes only if it was never sent', async () => {
  const [sent, waiting, unsent, fresh] = [
    await paste('', 'a.pdf'),
    await paste('', 'b.pdf'),
    await paste('', 'c.pdf'),
    await paste('', 'd.pdf'),
  ];
  // Time 0 puts three of the folders far beyond the 30 days; the fourth file stays new.
  for (const path of [sent, waiting, unsent]) utimesSync(dirname(path), 0, 0);
  say(others, 'talk', sent);
  // This file waits in the outbox and stands in no message, yet it must stay.
  home.write('desktop-outbox/one.files', JSON.stringify([{ id: 'x', name: 'b.pdf', kind: 'path-ref', path: waiting }]));
  await page['sync-session-cache']();
  // The removal is started without being awaited, so the test has to poll for it.
  await expect.poll(() => existsSync(unsent)).toBe(false);
  expect([sent, waiting, fresh].map(existsSync)).toEqual([true, true, true]);
});
