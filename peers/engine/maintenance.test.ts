/*
 * Runs the installed command-line tool on throwaway homes and judges it by exit code, output and
 * the files it leaves. `homeWith` makes a home from a list of files and binds `read` and `run` to
 * it; `homeSaying` adds a message store and fills everything with one word, so that a mixture of
 * old and new state shows at once. The installation, the homes and the archives all lie under one
 * root folder, which is removed at the end.
 */
import { spawnSync } from 'node:child_process';
import {
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildEnginePayload, installEngine } from '../../scripts/engine-payload.ts';

const root = mkdtempSync(join(tmpdir(), 'maintenance-'));
beforeAll(() => installEngine(root));
afterAll(() => rmSync(root, { recursive: true }));

/**
 * The keys are paths relative to the new home, and missing parent folders are made on the way.
 * With no files, the home is an empty folder.
 */
function homeWith(files: Record<string, string>) {
  const path = mkdtempSync(join(root, 'home-'));
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(path, name)), { recursive: true });
    writeFileSync(join(path, name), text);
  }
  // `OSTREL_HOME` comes after the spread, so it wins over a value in the environment of whoever
  // runs the tests.
  const options = { env: { ...process.env, OSTREL_HOME: path }, encoding: 'utf8' } as const;
  return {
    path,
    read: (name: string) => readFileSync(join(path, name), 'utf8'),
    // Blocks until the command has ended. A failing command doesn't throw; its exit code is in
    // `status`.
    run: (...words: string[]) => spawnSync(join(root, 'ostrel-agent/venv/bin/ostrel'), words, options),
  };
}

test('an import keeps what it replaces, and takes nothing that leads out of the home', () => {
  const home = homeWith({ 'SOUL.md': 'then' });
  const archive = join(root, 'backup.tar.gz');
  expect(home.run('backup', '--output', archive).status).toBe(0);
  writeFileSync(join(home.path, 'SOUL.md'), 'now');

  const foreign = homeWith({ 'ostrel-backup-1': '', 'SOUL.md': 'theirs' });
  symlinkSync('/etc', join(foreign.path, 'skills'));
  // tar stores a symbolic link as a link unless told to follow it, so `skills` in this archive
  // points to /etc, outside the home.
  spawnSync('tar', ['-czf', `${archive}.bad`, '-C', foreign.path, 'ostrel-backup-1', 'SOUL.md', 'skills']);
  // The archive holds a `SOUL.md` that says "theirs"; finding "now" shows that the refused import
  // didn't replace the file.
  expect([home.run('import', `${archive}.bad`).status, home.read('SOUL.md')]).toEqual([1, 'now']);

  expect([home.run('import', archive).status, home.read('SOUL.md')]).toEqual([0, 'then']);
  // The engine chooses the name of the folder for replaced files, so the test looks it up.
  const [before] = readdirSync(join(home.path, 'backups'));
  expect(home.read(`backups/${before}/SOUL.md`)).toBe('now');
});

test('a backup brings back the files that its conversations name', () => {
  const [home, other] = [homeWith({}), homeWith({})];
  mkdirSync(join(home.path, 'attachments'));
  writeFileSync(join(home.path, 'attachments', '1-notes.txt'), 'milk');
  const archive = join(root, 'with-files.tar.gz');
  // The elements are evaluated from left to right, so the archive exists before the import. The
  // second home began empty: what it has afterwards came out of the archive.
  expect([home.run('backup', '--output', archive).status, other.run('import', archive).status]).toEqual([0, 0]);
  expect(other.read('attachments/1-notes.txt')).toBe('milk');
});

function sql(home: { path: string }, text: string, file = 'state.db') {
  // `using` closes the database when the function returns, so no connection is left open when a
  // command uses the file next. A file that doesn't exist yet is created.
  using db = new DatabaseSync(join(home.path, file));
  // Gives the values of all rows in one flat list, and an empty list for a statement without rows.
  // `prepare` takes one statement, so several need several calls.
  return db.prepare(text).all().flatMap(Object.values);
}

/** A home in which every file, and the store's one message, says `word`. */
function homeSaying(word: string, files: Record<string, string> = {}) {
  // `files` is spread last, so a caller can replace a default as well as add to it.
  const home = homeWith({ '.env': word, 'SOUL.md': word, 'memories/MEMORY.md': word, ...files });
  using db = new DatabaseSync(join(home.path, 'state.db'));
  db.exec(readFileSync(join(import.meta.dirname, 'agent/store.sql'), 'utf8'));
  // `word` goes into the statement as it stands, so it must not contain a single quote.
  db.exec(`INSERT INTO sessions (id, source, started_at) VALUES ('s', 'desktop', 1);
    INSERT INTO messages (session_id, role, content, timestamp) VALUES ('s', 'user', '${word}', 1)`);
  // A function, so that each `says()` reads the files and the store afresh. A consistent home
  // gives one word, a half-changed one gives more.
  const said = () => [
    ...['.env', 'SOUL.md', 'memories/MEMORY.md'].map(home.read),
    ...sql(home, 'SELECT content FROM messages'),
  ];
  return { ...home, says: () => [...new Set(said())] };
}

test('a backup has the answers to side questions, and of the pasted files those that its messages name', () => {
  const pasted = (name: string) => `desktop-staging/${'a'.repeat(32)}/file-${name}/x.bin`;
  // The message names only the first of the two pasted files, though both lie in the same staging
  // folder.
  const home = homeSaying(`@file:/home/${pasted('mine')}`, { [pasted('mine')]: 'mine', [pasted('others')]: '' });
  sql(home, `CREATE TABLE answers AS SELECT 'aside'`, 'desktop-session-overlays.db');
  const other = homeWith({ [pasted('theirs')]: '' });
  const archive = join(root, 'pasted.tar.gz');
  expect([home.run('backup', '--output', archive).status, other.run('import', archive).status]).toEqual([0, 0]);
  // `../..` climbs from `x.bin` to the folder that holds the `file-…` folders. `file-theirs` was
  // there before the import and stays; `file-others`, which no message names, never got into the
  // archive.
  expect(readdirSync(join(other.path, pasted('mine'), '../..')).sort()).toEqual(['file-mine', 'file-theirs']);
  expect(sql(other, 'SELECT * FROM answers', 'desktop-session-overlays.db')).toEqual(['aside']);
});

/** Imports, and at the nth rename or copy of a store is killed, or fails. Then opens the store as a server does. */
const INTERRUPTED = `
import os, pathlib, sys
from agent.store import Store
from ostrel_cli import restore
archive, nth, how = sys.argv[1:]
steps = iter(range(1, 99))
def interrupted(step):
    def run(*given):
        if next(steps) == int(nth):
            if how == "killed": os._exit(9)
            raise OSError("fails")
        return step(*given)
    return run
if (child := os.fork()) == 0:
    pathlib.Path.rename, restore.copy_store = interrupted(pathlib.Path.rename), interrupted(restore.copy_store)
    try: restore.restore(pathlib.Path(archive), False)
    except OSError: os._exit(1)
    os._exit(0)
code = os.waitstatus_to_exitcode(os.waitpid(child, 0)[1])
Store(pathlib.Path(os.environ["OSTREL_HOME"]))
print(code, end="")`;

test.each(['killed', 'failing'])('an import that is %s at any step leaves all of the old or all of the new', (how) => {
  const archive = join(root, `${how}.tar.gz`);
  homeSaying('then').run('backup', '--output', archive);
  const seen = new Set<string>();
  // Each round interrupts the import one step later, until `nth` is beyond the last step and the
  // import runs through. With three steps, rounds 1 to 3 would give "9" when killed or "1" when
  // failing, and round 4 gives "0", which ends the loop.
  for (let nth = 1, code = ''; code !== '0'; nth++) {
    // A fresh home for each round, or the remains of one interrupted import would colour the next.
    const home = homeSaying('now');
    // The working directory lets Python find the engine's modules, and the interpreter's relative
    // path starts from it too.
    const options = { cwd: join(root, 'ostrel-agent'), env: { OSTREL_HOME: home.path }, encoding: 'utf8' } as const;
    const run = spawnSync('venv/bin/python', ['-c', INTERRUPTED, archive, String(nth), how], options);
    // The script's own exit code isn't looked at, so an error while it reopens the store would
    // show up here, as a traceback.
    expect(run.stderr).toBe('');
    code = run.stdout;
    // A mixed home would add an entry such as "then,now", which the comparison after the loop
    // doesn't allow.
    seen.add(home.says().join());
    expect(readdirSync(join(home.path, 'backups')).filter((name) => name.startsWith('.'))).toEqual([]);
  }
  // A set keeps the order of first appearance, so this also demands that the earliest interruption
  // leaves the old state.
  expect([...seen]).toEqual(['now', 'then']);
});

test('an export gives one session of one profile', () => {
  const home = homeSaying('at first');
  // Session `s` ends by compression, and `heir` continues it as its child without any message of
  // its own.
  sql(home, `UPDATE sessions SET end_reason = 'compression', ended_at = 2`);
  sql(home, `INSERT INTO sessions (id, parent_session_id, source, started_at) VALUES ('heir', 's', 'desktop', 2)`);
  mkdirSync(join(home.path, 'profiles/work'), { recursive: true });
  const run = (...words: string[]) => home.run(...words, '--output', home.path).status;
  expect(run('sessions', 'export', '--session-id', 'heir')).toBe(0);
  // Empty, so the parent's message "at first" isn't passed off as the heir's.
  expect(home.read('heir.md')).toBe('');
  // The default profile has a session `s`, but `work` is an empty folder, so the export must fail
  // and not fall back.
  expect(run('-p', 'work', 'sessions', 'export', '--session-id', 's')).toBe(1);
});

test('a dump shows the settings and no key', () => {
  // The same secret stands in five places: the `.env` value, the API key, the URL's password, its
  // query and the `env` entry. One search for "hush" thus covers them all.
  const settings = 'model: {default: m, api_key: hush}\nmcp: {url: "https://a:hush@b/?k=hush", env: {ANY: hush}}\n';
  const { stdout } = homeWith({ '.env': 'ANY_NAME=hush\n', 'config.yaml': settings }).run('dump');
  expect(stdout).toMatch(/ANY_NAME=\*\*\*.*default: m/s);
  expect(stdout).not.toContain('hush');
});

test('a migration takes what is missing here, and says what it left', () => {
  // `A` and the skill `one` exist on both sides, and `one` lies in another folder here, so it has
  // to be recognised by its name.
  const theirs = homeWith({
    '.env': 'A=2\nB=3\n',
    'skills/one/SKILL.md': 'theirs',
    'skills/two/SKILL.md': '2',
    'skills/office/three/SKILL.md': '3',
    'skills/notes/draft.md': 'no skill',
    chats: '',
  });
  // The last line has no line break; the expected "A=1\nB=3\n" shows that one is put in before `B`
  // is added.
  const home = homeWith({ '.env': 'A=1', 'skills/mine/one/SKILL.md': 'mine' });
  const { stdout } = home.run('migrate', theirs.path);
  // Matches skills exactly two folders deep, so `two`, which had no group folder at its source,
  // counts only because it arrives under `migrated`.
  const skills = globSync('*/*/SKILL.md', { cwd: join(home.path, 'skills') }).sort();
  const places = ['migrated/two', 'mine/one', 'office/three'].map((skill) => `${skill}/SKILL.md`);
  expect([home.read('.env'), skills]).toEqual(['A=1\nB=3\n', places]);
  expect(stdout).toMatch(
    /Left A.*Took B.*Left skills\/notes.*Took the skill three.*Left the skill one.*Took the skill two.*Left chats/s,
  );
});

test('an update installs from the source that the host names', async () => {
  // Has to be built before the update runs, since the home's `.env` names this folder as the
  // source.
  await buildEnginePayload(join(root, 'source'));
  const home = homeWith({ '.env': `OSTREL_UPDATE_SOURCE=${join(root, 'source')}\n` });
  expect(home.run('update')).toMatchObject({ status: 0, stdout: expect.stringContaining('The engine is in place.') });
});
