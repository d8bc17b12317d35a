/*
 * Tests the outbox through the handlers that a page calls, with real files in a temporary home. A
 * new createOutbox stands for a fresh start of Quorvel, while pages that share one outbox belong
 * to the same run. Messages kept right after createOutbox carry no owner mark, because the start
 * time of the process arrives only later; a fresh outbox, which knows no page for them, thus takes
 * them for left behind. Tests that need a living or dead owner write its mark into the file by
 * hand.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FromPage } from '../../bridge/index.ts';
import { moveInPlace } from '../../platform/files/index.ts';
import type { Caller } from '../../platform/types.ts';
import type { KeptMessage, SentMessage, UnreadMessage } from '../../shared/chat/sent-message.ts';
import { changeDesktopConfig } from '../engine-files/settings/desktop-config.ts';
import { gatewayOwnershipProbe } from '../processes/index.ts';
import { createOutbox } from './index.ts';

// With spy the real functions keep working, and a single test can still make moveInPlace fail.
vi.mock(import('../../platform/files/index.ts'), { spy: true });

let home: string;
const folder = () => join(home, 'desktop-outbox');

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'outbox-'));
  vi.stubEnv('OSTREL_HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const message: SentMessage = {
  ...{ id: 'm1', runId: 'r', profile: 'default', sessionId: null, sentAt: 5, text: 'Hello' },
  place: { after: 0, taken: 0, known: [] },
};
const picture = { id: 'i', kind: 'image', name: 'a.png', mime: 'image/png', size: 1, dataUrl: 'data:,' } as const;

/** A page of a Quorvel that has just started, or of the same one. */
function openPage({ handlers } = createOutbox()) {
  // The outbox holds this very object as the owner and reads gone from it, so close() below takes
  // effect without any message to the outbox.
  const page = { gone: false };
  const from = page as Caller;
  const fromPage = <Args extends unknown[], Result>(channel: unknown) => channel as FromPage<Args, Result>;
  return {
    keep: (sent: Partial<SentMessage> = {}): void =>
      void fromPage<[SentMessage], void>(handlers['keep-message']).fromPage(from, { ...message, ...sent }),
    keepFiles: handlers['keep-message-files'] as (id: string, files: (typeof picture)[]) => void,
    release: handlers['release-messages'] as (ids: string[]) => void,
    takeOver: async (...unread: UnreadMessage[]) =>
      fromPage<[UnreadMessage[]], KeptMessage[]>(handlers['take-over-messages']).fromPage(from, unread),
    close() {
      page.gone = true;
    },
  };
}

test('the next start gets what was sent, with its files, until that is released; nobody else can read it', async () => {
  const page = openPage();
  page.keep();
  page.keepFiles('m1', [picture]);
  // Writes m1.json anew and leaves m1.files alone, which is why the picture is expected together
  // with the new session.
  page.keep({ sessionId: 's' });
  const choices = { folder: '/work' };
  // Kept last but sent first: sentAt 4 sorts it before m1 with 5.
  page.keep({ id: 'm0', sentAt: 4, text: 'Before', choices });
  for (const name of readdirSync(folder())) expect(statSync(join(folder(), name)).mode & 0o777).toBe(0o600);

  const next = openPage();
  expect(await next.takeOver()).toEqual([
    { ...message, id: 'm0', sentAt: 4, text: 'Before', choices, attachments: [] },
    { ...message, sessionId: 's', attachments: [picture] },
  ]);
  next.release(['m0', 'm1']);
  // The release has made the outbox forget the owner of m1, so late files are dropped instead of
  // lying there without a message.
  next.keepFiles('m1', [picture]); // overtaken by the engine
  expect(readdirSync(folder())).toEqual([]);
});

test('what a killed Quorvel had not read comes from the page, with the latest words, and is kept from then on', async () => {
  openPage().keep();
  // On the disk m1 still has the session null; the copy from the page replaces it.
  const changed = { ...message, sessionId: 's' };
  const unread = { ...message, id: 'm2', sentAt: 6, text: 'Unread' };
  const expected = [changed, unread].map((it) => ({ ...it, attachments: [] }));
  expect(await openPage().takeOver(changed, unread)).toEqual(expected);
  // No unread messages are given this time, so both must come from the disk.
  expect(await openPage().takeOver()).toEqual(expected);
});

test('a page takes over only from one that is gone', async () => {
  const outbox = createOutbox();
  const first = openPage(outbox);
  first.keep();
  const second = openPage(outbox);
  // The first page is still there, so its message is left out although it lies on the disk.
  expect(await second.takeOver()).toEqual([]);
  first.close();
  expect(await second.takeOver()).toHaveLength(1);
});

test('what waits in another Quorvel stays there until that has ended', async () => {
  const other = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
  const pid = other.pid ?? 0;
  const startTime = await gatewayOwnershipProbe.getProcessStartIdentity(pid);
  openPage().keep();
  const file = join(folder(), 'm1.json');
  const owned = (owner: object) =>
    writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), owner }));
  // Pid and start time fit a living process that isn't this one, so the message stays with it.
  owned({ pid, startTime });
  expect(await openPage().takeOver()).toEqual([]);
  // A start time that can't be read proves no end, and only a proven end frees the message.
  const probe = vi.spyOn(gatewayOwnershipProbe, 'getProcessStartIdentity').mockResolvedValue(null);
  expect(await openPage().takeOver()).toEqual([]); // In doubt it may still be sent there.
  probe.mockRestore();
  owned({ pid, startTime: Number(startTime) - 12_345 }); // Its number was given to a new process.
  expect(await openPage().takeOver()).toHaveLength(1);
  owned({ pid, startTime });
  other.kill('SIGKILL');
  // The signal alone isn't enough: until the exit is seen, the process may still count as alive.
  await once(other, 'exit');
  expect(await openPage().takeOver()).toHaveLength(1);
});

test('a message stays with its engine, and goes with its profile', async () => {
  const page = openPage();
  page.keep({ id: 'here' });
  openPage().keep({ id: 'deleted', profile: 'work' });
  changeDesktopConfig(() => ({ connectionMode: 'ssh', sshConfig: { host: 'lab', username: 'me' } }));
  openPage().keep({ id: 'there', profile: 'theirs' });
  // The outbox remembers 'local' from the first keep, so this second one, under ssh, doesn't move
  // the message to the other engine.
  page.keep({ id: 'here', sessionId: 's' }); // learnt only now
  const ids = async () => (await openPage().takeOver()).map(({ id }) => id);
  // The profile 'theirs' doesn't exist here either, but profiles are checked only in local mode.
  expect(await ids()).toEqual(['there']);
  changeDesktopConfig(() => ({ connectionMode: 'local' }));
  // The ids are awaited before the folder is read, so the list already shows that the take-over
  // removed 'deleted'. The message for the other engine stays on the disk.
  expect([await ids(), readdirSync(folder()).sort()]).toEqual([['here'], ['here.json', 'there.json']]);
});

test('what only the page held stays with the engine that it was sent to, also when another one is connected by now', async () => {
  openPage().keep({ id: 'stored' });
  changeDesktopConfig(() => ({ connectionMode: 'remote', remoteUrl: 'https://lab.example' }));
  // The first has no engine of its own and gets 'local' from its stored copy; the other two bring
  // theirs along.
  const unread = [
    { ...message, id: 'stored', sessionId: 's' },
    { ...message, id: 'unread', engine: 'local' },
    { ...message, id: 'there', engine: 'https://lab.example' },
  ];
  const ids = (kept: KeptMessage[]) => kept.map(({ id }) => id);
  expect(ids(await openPage().takeOver(...unread))).toEqual(['there']);
  changeDesktopConfig(() => ({ connectionMode: 'local' }));
  expect(ids(await openPage().takeOver())).toEqual(['stored', 'unread']);
});

test('a full disk holds nothing back that was sent, and gives nothing to a page that another still has', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  openPage().keep();
  const outbox = createOutbox();
  const page = openPage(outbox);
  const unread = { ...message, id: 'm2', sentAt: 6 };
  vi.mocked(moveInPlace).mockImplementation(() => {
    throw new Error('ENOSPC');
  });
  // The page becomes the owner before the write is tried, so m2 is known to be in its hands
  // despite the error.
  expect(() => page.keep(unread)).toThrow('ENOSPC');
  // m1 was stored earlier and has no page in this outbox. It is handed over although its new mark
  // can't be written; m2 still belongs to the open page.
  expect(await openPage(outbox).takeOver(unread)).toMatchObject([{ id: 'm1' }]);
  page.close();
  // Now m2 is free and comes straight from the unread list, as the disk has no copy. m1 is missing
  // because the page before took it and is still open.
  expect(await openPage(outbox).takeOver(unread)).toMatchObject([{ id: 'm2' }]);
  // The next test writes messages again and needs the real move.
  vi.mocked(moveInPlace).mockReset();
});

test('while Quorvel quits nothing is released, and what a killed one left half-way is no message', async () => {
  const outbox = createOutbox();
  openPage(outbox).keep();
  outbox.close();
  openPage(outbox).release(['m1']);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A folder in place of a file makes reading fail with something other than a missing file; that
  // is logged, and the other messages still come.
  mkdirSync(join(folder(), 'unreadable.json'), { recursive: true });
  // The first name has no pid and the second no message beside it, so both are deleted; the third
  // has the right name, but its cut-off JSON yields no message.
  for (const name of ['m2.json.tmp', 'm3.files', 'm4.json']) writeFileSync(join(folder(), name), '[{"id":');
  expect((await openPage().takeOver()).map(({ id }) => id)).toEqual(['m1']);
  // The id becomes a file name, so one with a path in it is refused before anything is written.
  expect(() => openPage().keep({ id: '../m' })).toThrow('message-id-invalid');
});
