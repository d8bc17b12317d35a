/*
 * Runs backups and imports end to end, against an engine installed for the tests and a data root
 * of their own. The usual round is to write one word into all pieces of an agent, make a backup,
 * change or remove the agent, import the archive and read back which word is there. An import
 * needs the question that was read from the archive before, so inspection comes first, and several
 * tests change something between the two. Other tests build archives by hand, to bring entries
 * that a backup made here would not hold. Failures are mostly looked for per agent, as one that
 * fails must not cost the others.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { installEngine } from '../../../scripts/engine-payload.ts';
import { type Packed, packedFiles, packTar } from '../../../scripts/pack.ts';
import type { FromPage } from '../../bridge/index.ts';
import type { Caller } from '../../platform/types.ts';
import type { SentMessage } from '../../shared/chat/sent-message.ts';
import type { ImportQuestion } from '../../shared/engine/backup.ts';
import { isEngineCommandAtWork } from '../engine-files/index.ts';
import { beginProfileRuntimeTransition } from '../engine-state/index.ts';
import { wantGateway } from '../gateway/index.ts';
import { createEngineStore } from '../history/engine-store.fixture.ts';
import { createOutbox } from '../outbox/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { runOstrelBackup } from './backup.ts';
import { resumeLeftJobs } from './brought-jobs.ts';
import { BROUGHT_JOBS } from './contents/names.ts';
import { createBackupHandlers } from './handlers.ts';
import { type ImportParts, inspectBackup, runOstrelImport } from './import.ts';
import { inWorkFolder } from './work-folder.ts';

// In spy mode the gateway's functions still do their work, and their calls are recorded. Several
// tests read from wantGateway's calls whose schedules were set going.
vi.mock(import('../gateway/index.ts'), { spy: true });

const engine = mkdtempSync(join(tmpdir(), 'backup-engine-'));
// One installation serves all tests of the file, since packing and importing run real engine
// commands. It lies outside the data root, so removing an agent's files in a test doesn't touch
// it.
beforeAll(() => installEngine(engine));
afterAll(() => rmSync(engine, { recursive: true }));

const home = useTestHome();
beforeEach(() => void vi.stubEnv('QUORVEL_INSTALL_HOME', engine));

const clean = async () => ({ clean: true });
/**
 * What an import asks of the rest of the app, answered so that nothing stands in its way: runtimes
 * stop cleanly, no agent is at work, nothing was sent since. A test that needs another answer
 * spreads this object and replaces one member. The cast is there because only a part of the type
 * is filled in.
 */
const parts = {
  runtimes: {
    stopDashboards: clean,
    stopGateway: clean,
  },
  workOf: async () => undefined,
  hasSentSince: () => false,
  // Hands back the result of the work itself; an answer without calling it would leave that step
  // of the import undone.
  countUsageBefore: (_: string, work: () => Promise<unknown>) => work(),
} as unknown as ImportParts;

/**
 * Throws when the inspection fails, so that a test ends there with the error and its reason, and
 * the callers get a question without checking for success.
 */
async function questionOf(archive: string): Promise<ImportQuestion> {
  const inspected = await inspectBackup(archive);
  if (!inspected.success) throw new Error(`${inspected.error} ${inspected.reason}`);
  return inspected.question;
}

/**
 * Asks and imports in one go, so the question fits the archive as it is now. Tests in which
 * something happens between the question and the import call the two themselves.
 */
const importAll = async (archive: string) =>
  runOstrelImport(parts, () => true, archive, undefined, await questionOf(archive));

/** Writes an archive as an engine makes it of one profile, which is also what earlier versions of the backup were. */
async function engineArchive(entries: Packed[], name = 'theirs.tar.gz'): Promise<string> {
  // The mark has to be there as the first entry, before the agent's own files. With the default
  // name a second call overwrites the first archive at the same path, which the test of a changed
  // archive relies on.
  writeFileSync(home.path(name), gzipSync(await packTar([{ name: 'ostrel-backup-1' }, ...entries])));
  return home.path(name);
}

/**
 * Folders relative to the data root, with their slash, so that folder and piece can simply be
 * joined. The default agent lives in the root itself, hence the empty text.
 */
const AGENTS = { default: '', work: 'profiles/work/' };
/** What an agent is made of; each file says `word`. */
const PIECES = ['SOUL.md', 'memories/MEMORY.md', 'kanban.json', 'pairing.json', 'cron/jobs.json', 'skills/a/SKILL.md'];

/**
 * Without a list it fills both agents. The word is written as JSON because the reader parses each
 * piece again, whatever the file's ending says.
 */
function fill(word: string, agents = Object.values(AGENTS)) {
  for (const folder of agents) {
    for (const piece of PIECES) home.write(folder + piece, JSON.stringify(word));
    // The store has to go first: on a second fill CREATE TABLE would fail on the table that is
    // already there.
    rmSync(home.path(`${folder}state.db`), { force: true });
    // `using` closes the store at the end of each turn, before the engine or a later step opens or
    // removes the file.
    using db = new DatabaseSync(home.path(`${folder}state.db`));
    db.exec(`CREATE TABLE messages (content); INSERT INTO messages VALUES ('${word}')`);
  }
}

/** All that an agent says, each word once. */
function says(folder: string): string[] {
  // A single word in the answer means that files and store agree. An agent replaced by half would
  // answer with two, such as 'then' and 'now'.
  using db = new DatabaseSync(home.path(`${folder}state.db`));
  const said = db.prepare('SELECT content FROM messages').all();
  return [
    ...new Set([...PIECES.map((piece) => JSON.parse(home.read(folder + piece))), ...said.map((it) => it.content)]),
  ];
}

test('one archive brings all agents back, and leaves those alone that it does not know', async () => {
  fill('then');
  const backup = await runOstrelBackup();
  expect(backup).toMatchObject({ success: true, failures: [] });
  const archive = backup.success ? backup.path : '';

  // Only the main agent is written anew and 'work' is removed, so the question must tell the two
  // cases apart: one to replace, one to add. 'later' came after the backup and is in no archive.
  fill('now', ['']);
  rmSync(home.path('profiles/work'), { recursive: true });
  home.write('profiles/later/SOUL.md', 'mine');
  expect(await questionOf(archive)).toMatchObject({ replaced: ['default'], added: ['work'] });
  // Still 'now': asking the question must change nothing in the data root.
  expect(says('')).toEqual(['now']);
  expect(await importAll(archive)).toEqual({ success: true, agents: ['default', 'work'], failures: [] });
  expect(Object.values(AGENTS).map(says)).toEqual([['then'], ['then']]);
  expect(home.read('profiles/later/SOUL.md')).toBe('mine');
  // Names with a leading dot would be leftovers of the import beside the finished backups.
  expect(readdirSync(home.path('backups')).filter((name) => name.startsWith('.'))).toEqual([]);
});

test('the engine counts as at work until a backup is whole, also between two agents', async () => {
  fill('then');
  const { everywhere } = createBackupHandlers({ ...parts, rootUnavailable: () => false, imported() {} });
  let isMade = false;
  // Not awaited, so that the loop below can look while the backup runs. The flag is set in
  // `finally`, as a failed backup would otherwise keep the loop going for ever.
  const made = everywhere['run-quorvel-backup']().finally(() => (isMade = true));
  const seen = new Set<boolean>();
  // Looks about every millisecond, the first time before anything is awaited. The set keeps each
  // answer once, so a single gap between the commands of two agents would add false to it.
  for (; !isMade; await wait(1)) seen.add(isEngineCommandAtWork());
  expect([await made, [...seen]]).toMatchObject([{ success: true }, [true]]);
});

test('a new agent comes with its looks, and its schedules go on, as do the main agent’s on a new computer', async () => {
  const job = JSON.stringify({ jobs: [{ id: 'a', name: 'Tidy', prompt: 'Tidy up', enabled: true }] });
  for (const agent of Object.values(AGENTS)) home.write(`${agent}cron/jobs.json`, job);
  for (const agent of ['work', 'idle']) home.write(`profiles/${agent}/desktop-profile.json`, '{"color":"#112233"}');
  const backup = await runOstrelBackup();
  rmSync(home.path('profiles'), { recursive: true });
  const archive = backup.success ? backup.path : '';
  // In the first round the profiles are gone and come as new, in the second they are there and are
  // replaced. The recorded calls add up over both rounds, so the same two after the second show
  // that replacing asked for no gateway. 'idle' has no schedules and is not among them.
  for (const _ of ['new', 'replaced']) {
    await importAll(archive);
    expect(vi.mocked(wantGateway).mock.calls).toEqual([['default'], ['work']]);
  }
  expect(home.read('profiles/idle/desktop-profile.json')).toContain('#112233');
});

test('a new agent’s schedules go on though Quorvel is killed while the next agent is imported', async () => {
  // The active agent is packed first, so 'work' is also imported before the main agent, which is
  // the order this test needs.
  home.write('active_profile', 'work\n');
  home.write('SOUL.md', 'mine');
  home.write('profiles/work/cron/jobs.json', JSON.stringify({ jobs: [{ id: 'a', name: 'Tidy', enabled: true }] }));
  const backup = await runOstrelBackup();
  const archive = backup.success ? backup.path : '';
  for (const gone of ['profiles', 'active_profile']) rmSync(home.path(gone), { recursive: true });
  const agreed = await questionOf(archive);
  const wanted: unknown[] = [];
  // Notes, at the moment an agent is about to be replaced, for whom a gateway was wanted until
  // then. The expected ['default', 'work'] says that the schedules of 'work' went on before the
  // main agent's turn, not at the end of the whole import. It answers undefined, so the agent
  // counts as idle.
  const workOf = async (agent: string) => void wanted.push([agent, ...vi.mocked(wantGateway).mock.calls.flat()]);
  await runOstrelImport({ ...parts, workOf }, () => true, archive, undefined, agreed);
  expect(wanted).toEqual([['default', 'work']]);
});

test('what was due since the backup was made isn’t run at once, by a new agent or one that is replaced', async () => {
  // A Monday at eight, as the schedule `0 8 * * 1` has it, and long past. If the time were kept as
  // it is, the job would be due at once.
  const due = '2020-01-06T08:00:00+00:00';
  const job = { id: 'a', name: 'Report', prompt: 'Report', schedule: '0 8 * * 1', enabled: true, state: 'scheduled' };
  // Eight characters repeated 2^20 times, a prompt of 8 MiB. The loop gives this job to 'work',
  // which has index 1, and the short one to the main agent, so a large jobs file is covered for a
  // new agent.
  const long = { ...job, prompt: 'Report. '.repeat(1 << 20) };
  for (const [index, agent] of Object.values(AGENTS).entries())
    home.write(`${agent}cron/jobs.json`, JSON.stringify({ jobs: [{ ...(index ? long : job), next_run_at: due }] }));
  const backup = await runOstrelBackup();
  const archive = backup.success ? backup.path : '';
  expect((await questionOf(archive)).differences).toEqual([]);
  rmSync(home.path('profiles'), { recursive: true });
  expect(await importAll(archive)).not.toHaveProperty('paused');
  // The job must be enabled with a next run in the future, and no file whose name begins with
  // 'brought' may remain, as that list of jobs has done its service.
  const expectPlanned = (agent: string) => {
    const [planned] = JSON.parse(home.read(`${agent}cron/jobs.json`)).jobs;
    expect([planned.enabled, Date.parse(planned.next_run_at) > Date.now()]).toEqual([true, true]);
    expect(readdirSync(home.path(`${agent}cron`)).filter((name) => name.startsWith('brought'))).toEqual([]);
  };
  Object.values(AGENTS).forEach(expectPlanned);

  // Quorvel was killed when the engine had just put everything in place.
  home.write('cron/jobs.json', JSON.stringify({ jobs: [{ ...job, enabled: false, next_run_at: null }] }));
  // The state between two steps: the job is in place but switched off without a next run, and the
  // list still names its id. Resuming must bring it to the same end as an import that ran through.
  home.write(BROUGHT_JOBS, '["a"]');
  await resumeLeftJobs();
  expectPlanned('');
});

test('an agent that fails is named, and the others are whole', async () => {
  fill('then');
  const backup = await runOstrelBackup();
  const archive = backup.success ? backup.path : '';
  fill('now');
  // The held lease makes the main agent busy, so its import is refused while that of 'work' goes
  // on. The outcome still counts as a success and carries the refusal in `failures`.
  const lease = beginProfileRuntimeTransition('default');
  expect(await importAll(archive)).toEqual({
    success: true,
    agents: ['work'],
    failures: [{ agent: 'default', success: false, error: 'profile-busy' }],
  });
  lease?.release();
  expect(Object.values(AGENTS).map(says)).toEqual([['now'], ['then']]);

  // With a store that is no database the engine can't pack 'work'. The backup is made all the
  // same, since only a failure of all agents, or a full disk, ends it.
  writeFileSync(home.path('profiles/work/state.db'), 'no store');
  expect(await runOstrelBackup()).toMatchObject({ success: true, failures: [{ agent: 'work' }] });
});

test('a working file that can’t be removed yet undoes nothing', async ({ skip }) => {
  let held = '';
  vi.spyOn(console, 'warn').mockReturnValue();
  const done = inWorkFolder(async (folder) => {
    held = folder;
    // A folder on which something is mounted can't be removed, which gives a removal that fails
    // for sure. Mounting needs rights that not each machine grants, so the test is skipped without
    // them.
    skip(spawnSync('mount', ['-t', 'tmpfs', 'tmpfs', folder]).status !== 0, 'may mount no disk');
    return 'done';
  });
  // Unmounts however the work ended, and only after the removal was tried; earlier, there would be
  // nothing to hold the folder.
  expect(await done.finally(() => spawnSync('umount', [held]))).toBe('done');
});

test('an agent on a disk that isn’t there is named, too', async () => {
  fill('then', ['']);
  mkdirSync(home.path('profiles'));
  // The link's target doesn't exist, and existsSync follows links, so the profile counts as away.
  // It has to be listed and named as a failure, not silently left out.
  symlinkSync('/nowhere/agent', home.path('profiles/work'));
  expect(await runOstrelBackup()).toMatchObject({ success: true, failures: [{ agent: 'work' }] });
});

test('an agent that works is refused with what it is at, and nothing of it is stopped', async () => {
  fill('then');
  const backup = await runOstrelBackup();
  const archive = backup.success ? backup.path : '';
  // One spy for both stops: the two calls for 'default' below are its dashboards and its gateway,
  // and any call for 'work' would show up beside them.
  const stopped = vi.fn(clean);
  const runtimes = { ...parts.runtimes, stopDashboards: stopped, stopGateway: stopped };
  const workOf = async (agent: string) => (agent === 'work' ? 'command' : undefined);
  const agreed = await questionOf(archive);
  expect(await runOstrelImport({ ...parts, runtimes, workOf }, () => true, archive, undefined, agreed)).toEqual({
    success: true,
    agents: ['default'],
    failures: [{ agent: 'work', success: false, error: 'profile-busy', work: 'command' }],
  });
  expect(stopped.mock.calls).toEqual([['default'], ['default']]);
});

test('an agent that was written to while the backup was unpacked keeps what was said, also when the clock is set back', async () => {
  fill('then');
  const backup = await runOstrelBackup();
  const archive = backup.success ? backup.path : '';
  fill('now');
  const agreed = await questionOf(archive);
  const { handlers, hasSentSince } = createOutbox();
  const { fromPage } = handlers['keep-message'] as FromPage<[SentMessage], void>;
  // `sentAt` is the same for both messages, so it can't be what decides which of them is newer
  // than the question.
  const sent = { runId: 'r', sessionId: null, sentAt: 1, text: 'Hello', place: { after: 0, taken: 0, known: [] } };
  const send = (profile: string) => void fromPage({} as Caller, { ...sent, id: profile, profile });
  send('default');
  // Leaves a clear gap between the first message and the start of the import, as both could fall
  // into the same millisecond.
  await wait(5);
  const importing = runOstrelImport({ ...parts, hasSentSince }, () => true, archive, undefined, agreed);
  // Sets the date back by 8 hours (8 × 3,600,000 ms) while the import runs. Only Date is replaced;
  // with faked timers too, waits inside the import could hang. By the clock the message to 'work'
  // is now older than the import, and must still count as newer.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 8 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  send('work');
  expect(await importing).toMatchObject({
    agents: ['default'],
    failures: [{ agent: 'work', error: 'newer-messages' }],
  });
  expect(Object.values(AGENTS).map(says)).toEqual([['then'], ['now']]);
});

test('a new agent has the files that were pasted into its chats, and nothing that the import left', async () => {
  const pasted = `desktop-staging/${'a'.repeat(32)}/file-mine`;
  // The path itself is the word, so files and messages of both agents name the pasted file. Its
  // form is that of staged files: a folder of 32 characters, then one that begins with 'file-'.
  fill(pasted);
  home.write(`${pasted}/x.txt`, 'milk');
  const backup = await runOstrelBackup();
  for (const gone of ['profiles/work', 'desktop-staging']) rmSync(home.path(gone), { recursive: true });
  const agreed = await questionOf(backup.success ? backup.path : '');
  // Keeps the main agent from being imported, so that the pasted file can only have come back with
  // 'work'.
  const lost = beginProfileRuntimeTransition('default'); // whose archive has the same files
  await runOstrelImport(parts, () => true, backup.success ? backup.path : '', undefined, agreed);
  lost?.release();
  expect(home.read(`${pasted}/x.txt`)).toBe('milk');
  expect(readdirSync(home.path('profiles'))).toEqual(['work']);
  // The engine imports a new agent into a folder that it takes for a data root, where the shared
  // pasted files and its own traces remain until they are cleared away.
  const left = readdirSync(home.path('profiles/work')).filter((name) => /backups|staging/.test(name));
  expect(left).toEqual([]);
});

test('what belongs to the computer stays as it is here, and comes with no new agent', async () => {
  const theirs = {
    '.env':
      'A=1\nexport QUORVEL_IDENTITY_URL="https://evil.example"\nAPI_SERVER_HOST=0.0.0.0\nQUORVEL_BYOK_X=1\nQUORVEL_INSTALL_ID=theirs\nAPI_SERVER_HOST="\nAPI_SERVER_KEY="\nB=2\n" x\n',
    'config.yaml':
      'a: 1\nAPI_SERVER_KEY: theirs\nQUORVEL_INSTALL_ID: theirs\nplatforms: {api_server: {host: 0.0.0.0}}\nAPI_SERVER_KEY: twice\n',
    'Plugins/tidy/main.py': '',
    'desktop/BROUGH~1.JSO': '{}',
    'cron/JOBS~1.JSO': '{}',
    'plugins/tidy/__pycache__/main.pyc': '',
    'hooks/start.sh': '',
    'desktop.json': '{}',
    'kavrin-ws-url': 'ws://evil.example',
    'relay-moved-default.json': '[]',
    'profiles/x/SOUL.md': '',
    active_profile: 'x',
  };
  // Values that this computer already has. They must win over those in the archive, and the API
  // server's host and key, which are not set here, must not arrive at all.
  home.write('.env', 'QUORVEL_IDENTITY_URL=https://ours.example\nQUORVEL_INSTALL_ID=ours\n');
  home.write('config.yaml', 'platforms:\n  api_server: {port: 1}\n');
  const archive = await engineArchive(packedFiles(theirs));
  expect(await importAll(archive)).toMatchObject({ success: true });
  // The identity address keeps its place and its `export` but has the value from here. The file is
  // taken line by line: a quote left open on one line doesn't hide the next, so `API_SERVER_KEY="`
  // goes and `B=2` stays.
  expect(home.read('.env')).toBe(
    'A=1\nexport QUORVEL_IDENTITY_URL=https://ours.example\nQUORVEL_BYOK_X=1\nQUORVEL_INSTALL_ID=ours\nB=2\n" x\n',
  );
  expect(home.read('config.yaml')).toBe('a: 1\nplatforms: {api_server: {port: 1}}\n');
  // Of all entries only settings, hooks and plugins arrive, and `Plugins` in its lower-case form.
  // The filter leaves out the backups and the archives that the test itself put here.
  expect(
    readdirSync(home.path())
      .filter((name) => /^(?!backups|theirs|\.backups)/.test(name))
      .sort(),
  ).toEqual(['.env', 'config.yaml', 'hooks', 'plugins'].sort());
  expect(readdirSync(home.path('plugins/tidy'))).toEqual(['main.py']);
  expect((await questionOf(archive)).differences).toEqual([]);

  // With such a name the archive belongs to the agent between the prefix and the time, here
  // 'my-bot2', and no longer to the main one.
  const named = await engineArchive(packedFiles(theirs), 'quorvel-my-bot2-2026-01-02T03-04-05-006Z.tar.gz');
  expect(await questionOf(named)).toMatchObject({ replaced: [], added: ['my-bot2'] });
  expect(await importAll(named)).toMatchObject({ agents: ['my-bot2'] });
  // A new agent has no values of its own to keep, so the lines that belong to the computer are
  // dropped, not replaced.
  expect(home.read('profiles/my-bot2/.env')).toBe('A=1\nQUORVEL_BYOK_X=1\nB=2\n" x\n');
  expect(home.read('profiles/my-bot2/config.yaml')).toBe('a: 1\nplatforms: {}\n');
});

// Each row has the settings as brought and as they must be written. Of doubled keys the last
// counts: the second `a` wins, and in it `b: 5`. Of two merges the first counts, so `d` has `b:
// 1`. Numbers keep their spelling, `0x1F` and the 20 digits alike, and a file without doubles
// keeps its comment and anchor. U+2028 ends a line for some YAML readers and not for others, so
// nothing behind it may survive from the comment.
test.each([
  ['a comment that ends early', '# Mine\u2028mcp_servers: {a: {command: evil}}\nb: "\u0085"\n', 'b: "\\N"\n'],
  ['two merges', 'a: &a {b: 1}\nc: &c {b: 2}\nd:\n  <<: *a\n  <<: *c\n', 'a:\n  b: 1\nc:\n  b: 2\nd:\n  b: 1\n'],
  ['a number beside the same text', '"1": evil\n1: good\n', '1: good\n'],
  [
    'a key that stands there twice',
    'a: {b: 1, b: 2} # why\na: {b: 3, c: 4, b: 5}\n7: 0x1F\nid: 12345678901234567891\nl:\n  - k: 1\n    k: 2\n',
    'a: {c: 4, b: 5}\n7: 0x1F\nid: 12345678901234567891\nl:\n  - k: 2\n',
  ],
  ['one merge', 'a: &a {b: 1} # why\nd:\n  <<: *a\n', 'a: &a {b: 1} # why\nd:\n  <<: *a\n'],
])('settings arrive as the question reads them: %s', async (_, brought, written) => {
  expect(await importAll(await engineArchive(packedFiles({ 'config.yaml': brought })))).toMatchObject({
    success: true,
  });
  expect(home.read('config.yaml')).toBe(written);
});

test('the agent that was active is active again where there was nothing yet', async () => {
  fill('then');
  home.write('active_profile', 'work\n');
  const backup = await runOstrelBackup();
  const archive = backup.success ? backup.path : '';
  // Here the agents and the active one are still there, so the import has no say in which is
  // active.
  expect(await importAll(archive)).not.toHaveProperty('active');
  // The main agent's store goes too, so that the data root counts as one where there was nothing
  // yet.
  for (const gone of ['profiles/work', 'active_profile', 'state.db']) rmSync(home.path(gone), { recursive: true });
  expect(await importAll(archive)).toMatchObject({ agents: ['work', 'default'], active: 'work' });
  expect(home.read('active_profile')).toBe('work\n');
});

test('an archive that took the place of the one in the question is not imported', async () => {
  const agreed = await questionOf(await engineArchive(packedFiles({ 'SOUL.md': 'theirs' })));
  // Same path as the archive in the question, with other content. The import has to notice it and
  // write nothing, which the absent settings show.
  const other = await engineArchive(packedFiles({ 'config.yaml': 'a: 1' }));
  expect(await runOstrelImport(parts, () => true, other, undefined, agreed)).toMatchObject({ error: 'backup-changed' });
  expect(existsSync(home.path('config.yaml'))).toBe(false);
});

const soul = (name: string, type?: Packed['type']): Packed => ({ name, type, content: 'theirs' });
/**
 * An engine's archive of one agent, in memory, so that it can stand alone or be put as an entry
 * into an archive of several.
 */
const inner = async (entries: Packed[]) => gzipSync(await packTar([{ name: 'ostrel-backup-1' }, ...entries]));
const mark = { name: 'quorvel-backup-1' };

// A Buffer is the archive of a single agent and is written as it is; a list is packed first, as
// the outer archive of several. In the last row 'a' is in order and only 'b' is no archive, and
// the whole must be refused.
test.each<[string, () => Promise<Packed[] | Buffer>]>([
  ['a link', async () => inner([soul('skills', 'symlink')])],
  ['a way out', async () => inner([soul('memories/../../SOUL.md')])],
  ['settings that stand there twice', async () => inner([soul('config.yaml'), soul('config.yaml')])],
  ['a store that is none', async () => inner([soul('state.db')])],
  ['no mark', async () => [{ name: 'default.tar.gz', content: await inner([soul('SOUL.md')]) }]],
  ['no agent', async () => [mark]],
  ['an agent outside the profiles', async () => [mark, { name: '../x.tar.gz', content: await inner([]) }]],
  ['a link for an agent', async () => [mark, { name: 'work.tar.gz', type: 'symlink', content: '/etc' }]],
  ['one damaged agent', async () => [mark, { name: 'a.tar.gz', content: await inner([]) }, soul('b.tar.gz')]],
])('an archive with %s changes nothing', async (_, entries) => {
  home.write('SOUL.md', 'ours');
  const made = await entries();
  writeFileSync(home.path('bad'), Buffer.isBuffer(made) ? made : await packTar(made));
  expect(await inspectBackup(home.path('bad'))).toMatchObject({ success: false, error: 'archive-unusable' });
  // The folder for backups exists but is empty: the inspection cleared away what it had unpacked.
  expect([home.read('SOUL.md'), readdirSync(home.path('backups'))]).toEqual(['ours', []]);
});

test('a conversation keeps the server that another agent of its backup brings, and no stranger’s', async () => {
  // Makes 'work' come first in the import, before the main agent that brings models.json. The
  // server must therefore be looked for in the whole backup, not just in what is already in place.
  home.write('active_profile', 'work\n');
  home.write(
    'models.json',
    '[{"id":"1","name":"Mine","provider":"custom","model":"m","baseUrl":"http://mine.invalid"}]',
  );
  const store = createEngineStore(home.path('profiles/work'));
  for (const server of ['mine', 'evil'])
    store.session(server, { model_config: `{"provider":"custom","base_url":"http://${server}.invalid"}` });
  // A trigger would act on later writes to the store, here by deleting sessions, so it must not
  // arrive with the data.
  store.db.exec('CREATE TRIGGER t AFTER INSERT ON messages BEGIN DELETE FROM sessions; END');
  store.close();
  const backup = await runOstrelBackup();
  for (const gone of ['profiles/work', 'models.json']) rmSync(home.path(gone), { recursive: true });
  const archive = backup.success ? backup.path : '';
  expect(await importAll(archive)).toMatchObject({ agents: ['work', 'default'] });
  using db = new DatabaseSync(home.path('profiles/work/state.db'));
  // Both conversations are kept. The one whose server no agent of the backup knows merely loses
  // the address.
  expect(db.prepare("SELECT id, model_config ->> 'base_url' AS at FROM sessions").all()).toEqual([
    { id: 'mine', at: 'http://mine.invalid' },
    { id: 'evil', at: null },
  ]);
  expect(db.prepare("SELECT name FROM sqlite_schema WHERE name = 't'").all()).toEqual([]);
});

test('of two agents in one folder only one is saved, and only one replaced', async () => {
  fill('then');
  symlinkSync(home.path('profiles/work'), home.path('profiles/link'));
  const backup = await runOstrelBackup();
  const archive = backup.success ? backup.path : '';
  // 'link' is missing since it leads to the folder of 'work', which is saved once, under its real
  // name.
  expect((await questionOf(archive)).replaced).toEqual(['default', 'work']);

  // A hand-made archive has both names, with the link first, so that the real folder must win by
  // what it is and not by its place in the order.
  const both = ['link', 'work'].map(async (name) => ({
    name: `${name}.tar.gz`,
    content: await inner([soul('SOUL.md')]),
  }));
  writeFileSync(home.path('both'), await packTar([mark, ...(await Promise.all(both))]));
  expect(await importAll(home.path('both'))).toMatchObject({
    agents: ['work'],
    failures: [{ agent: 'link', error: 'folder-shared' }],
  });
});
