/*
 * Runs the real patch program on small servers in a temporary checkout, and judges it by the files
 * it leaves and the result it returns. Each test writes its server to file, then patch passes the
 * checkout as engine and home alike, so the note, the .orig copy and the marker land in a folder
 * that afterEach removes. A working /usr/bin/python3 is needed, since a patched server is truly
 * loaded.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { MODEL_LIBRARY_COMPAT_END as END, MODEL_LIBRARY_COMPAT_START as START } from './library-source.ts';
import { ensureLocalDashboardCompatibility, PATCH_NOTE } from './local.ts';
import { SERVER_SOURCE } from './program.ts';

/**
 * Just enough for the block to load: the methods of app hand each route back unchanged, and print
 * takes the other calls, so the mount line runs too.
 */
const HEAD = `
import json, secrets, time
from typing import Any, Dict
class app:
    post = get = patch = delete = lambda path: lambda route: route
mount_spa = load_config = get_ostrel_home = HTTPException = print
`;
const OFF = `${HEAD}embedded_chat: bool = False\n`;
const ROUTE = '@app.post("/api/model/set")\ndef model_set(): pass\n';
/**
 * Stands at the start of a line, as the anchor asks; the same words inside a comment don't count.
 */
const MOUNT = 'mount_spa(app)\n';

let checkout: string;
let file: string;
beforeEach(() => {
  checkout = mkdtempSync(join(tmpdir(), 'engine-patch-'));
  file = join(checkout, SERVER_SOURCE);
  mkdirSync(dirname(file));
});
afterEach(() => rmSync(checkout, { recursive: true }));

const patch = (python = '/usr/bin/python3') =>
  ensureLocalDashboardCompatibility({ OSTREL_REPO: checkout, OSTREL_PYTHON: python, OSTREL_HOME: checkout });
const read = (path = file) => readFileSync(path, 'utf8');

test.each([
  ['a stock server', OFF + ROUTE + MOUNT, 'Installed'],
  ['one without a page', OFF + ROUTE, 'Installed'],
  ['one whose chat is always on', `${HEAD}_DASHBOARD_EMBEDDED_CHAT_ENABLED = True\n${ROUTE}${MOUNT}`, 'always enabled'],
  ['one that speaks of the mount before it', `# see mount_spa(app)\n${OFF}${ROUTE}${MOUNT}`, 'Installed'],
  ['an older block behind the mount', `${OFF}${ROUTE}${MOUNT}${START}\nold = 1\n${END}\n`, 'Moved'],
])('%s is patched once, and its original kept', async (_, source, said) => {
  writeFileSync(file, source);
  chmodSync(file, 0o640);
  expect(await patch()).toMatchObject({ ok: true, applied: true, detail: expect.stringContaining(said) });
  const patched = read();
  expect(patched).not.toMatch(/= False\n|old = 1/);
  expect(patched.slice(patched.indexOf(END) + END.length).trim()).toBe(source.includes(MOUNT) ? MOUNT.trim() : '');
  expect(patched.indexOf(ROUTE)).toBeLessThan(patched.indexOf(START));

  // Without the note the program itself must run again and recognise its own work; otherwise the
  // answer would come from the note.
  rmSync(join(checkout, PATCH_NOTE));
  expect(await patch()).toMatchObject({
    ok: true,
    applied: false,
    detail: expect.stringContaining('already installed'),
  });
  expect([read(), read(`${file}.orig`), statSync(file).mode & 0o777]).toEqual([patched, source, 0o640]);
});

// The last column tells how far the text got: with no chat setting the library step isn't reached
// and nothing changes, while the other three change the text in memory and then drop it.
test.each([
  ['the route that sets a model', OFF + MOUNT, true],
  ['the setting of the chat', ROUTE + MOUNT, false],
  ['a name that the patch counts on', OFF.replace('import Any, Dict', 'import Any') + ROUTE + MOUNT, true],
  ['a Python that loads it', `import gone\n${OFF}${ROUTE}${MOUNT}`, true],
])('a server without %s is left as it is', async (_, source, applied) => {
  writeFileSync(file, source);
  expect(await patch()).toMatchObject({ ok: false, compatible: false, applied });
  expect([read(), existsSync(`${file}.orig`)]).toEqual([source, false]);
});

test('nothing of the folder that Quorvel was started in runs', async () => {
  const folder = join(checkout, 'downloads');
  mkdirSync(folder);
  // The program or its loading step imports these names; each would leave a trace in ran if Python
  // took it from the working folder.
  for (const name of ['importlib', 'json', 'shutil'])
    writeFileSync(join(folder, `${name}.py`), `open(${JSON.stringify(join(checkout, 'ran'))}, "a").write("${name}")`);
  writeFileSync(file, OFF + ROUTE + MOUNT);
  const before = process.cwd();
  process.chdir(folder);
  onTestFinished(() => process.chdir(before));
  expect(await patch()).toMatchObject({ ok: true, applied: true });
  expect(existsSync(join(checkout, 'ran'))).toBe(false);
});

test('the program runs again only for another engine', async () => {
  writeFileSync(file, OFF + ROUTE + MOUNT);
  await patch();
  // This path can't be run, so a good result must have come from the note.
  expect(await patch('/no/python')).toMatchObject({ ok: true, applied: false });
  // Another first line gives another digest, so the note no longer answers.
  writeFileSync(file, `# newer\n${OFF}${ROUTE}${MOUNT}`);
  expect(await patch('/no/python')).toMatchObject({ ok: false, error: 'ENOENT' });
  expect(await patch()).toMatchObject({ ok: true, applied: true });
  expect(JSON.parse(read(join(checkout, 'desktop-compat/dashboard-embedded-chat.json')))).toMatchObject({
    target: 'local',
    checkedAt: expect.any(String),
  });
});
