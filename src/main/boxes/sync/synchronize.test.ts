/*
 * Runs whole synchronisations against a box served on this machine and a data folder made for the
 * test, then looks at the result, the files and the requests the box received. office() sets up
 * both and connect() gives the box's address; a later sync() without one relies on the record that
 * connecting left behind. In between, a test changes the box, the files or the session. Slowness
 * comes from the box's switches and a short patienceMs, and work that outlasts a run is followed
 * through unfinished or by running again with the same session.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, chmodSync, linkSync, mkdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type Box, pythonService, type Switches, sharedSkill } from '../../../../peers/box/record.ts';
import { profileOwnership, readSharedBox } from '../../box-manifest/index.ts';
import { createProfile } from '../../profiles/index.ts';
import { openYaml } from '../../shared-files/index.ts';
import { dataRoot, runningBox } from '../office.fixture.ts';

/**
 * The comments, the spacing and the user's own provider are there to be lost: after a disconnect
 * the file is compared with this text as a whole.
 */
const CONFIG = `# My settings.
model:
  provider: custom   # for now
  default: mine
custom_providers:
  # At home.
  - name: home
    base_url: http://127.0.0.1:1/v1

# The end.
`;
const ENV = 'QUORVEL_INSTALL_ID=device-1\n# Mine.\nMY_KEY=abc\n';
/**
 * The space makes quoting matter when the value is written to .env.
 */
const SECRET = 's3cret value';

/**
 * A function, because tests push to these lists and splice them, and no box may see another's
 * changes. kb brings a package and needs a secret, video has just an address, so a fault of the
 * one shows up beside the soundness of the other.
 */
const furnished = (): Partial<Box> => ({
  services: [pythonService('kb'), { name: 'video', url: 'http://127.0.0.1:1/mcp' }],
  secrets: { revision: 'r1', values: { BOX_KB_TOKEN: SECRET } },
  skills: [sharedSkill('minutes')],
});

/**
 * What is given in more replaces a whole list of furnished(), it doesn't add to it. setting()
 * opens config.yaml anew at each call, so inside a callback it tells what is on disk at that
 * moment.
 */
async function office(more: Partial<Box> = {}, files: Record<string, string> = {}) {
  const box = await runningBox('B1', { ...furnished(), ...more });
  const home = dataRoot({ 'config.yaml': CONFIG, '.env': ENV, ...files });
  const setting = (path: string) => openYaml(home.read('config.yaml')).get(path);
  return { box, ...home, setting, connect: () => home.sync({ address: box.address }) };
}

test('the models arrive first, then services, secrets and skills; the bad skill is named', async () => {
  const { box, root, read, sync, setting, logged } = await office({
    skills: [sharedSkill('minutes'), sharedSkill('forged', { wrongHash: true })],
  });
  // Progress words and the state at onModelsReady go into one list, so that their order is checked
  // too.
  const seen: unknown[] = [];
  const { status, snapshot } = await sync({
    address: box.address,
    onProgress: (word) => seen.push(word),
    onModelsReady: (ready) =>
      seen.push([ready.snapshot.features.skills.state, setting('custom_providers'), setting('mcp_servers')]),
  });

  const rows = [
    expect.objectContaining({ name: 'home' }),
    expect.objectContaining({ name: 'quorvel-box-chat', model: 'practice' }),
  ];
  // When the models are ready their provider is already in config.yaml, while mcp_servers is still
  // undefined and the skills are still being prepared.
  expect(seen).toEqual(['discovering', 'reading', 'applying', ['preparing', rows, undefined], 'preparing', 'applying']);
  expect(status).toBe('committed');
  expect(snapshot).toMatchObject({
    features: { models: { state: 'configured' }, knowledgeBase: { state: 'configured' }, skills: { state: 'partial' } },
    skills: [{ id: 'minutes' }],
    failedSkills: [{ id: 'forged', code: 'sha256-mismatch' }],
  });
  // The user's lines stay as they were and the secret is added after them, in quotes.
  expect(read('.env')).toBe(`${ENV}BOX_KB_TOKEN="${SECRET}"\n`);
  expect(setting('skills.external_dirs')).toEqual([join(root, 'managed-skills')]);
  expect(box.requests.every(({ device }) => device === 'device-1')).toBe(true);
  // .env is the one place for the secret; neither the settings, the record nor the log may repeat
  // it.
  for (const text of [read('config.yaml'), read('intranet-managed.json'), logged()]) expect(text).not.toContain(SECRET);
  expect(logged()).not.toContain(box.address);
});

// The requests are cleared after the connect, so what is counted belongs to the second run. It
// still reads the hello and the manifest, which the pattern leaves out.
test('a second run fetches no archive and no secret, and writes nothing', async () => {
  const { box, connect, sync, files } = await office();
  await connect();
  const before = files();
  box.requests = [];
  expect((await sync()).status).toBe('unchanged');
  expect(files()).toEqual(before);
  expect(box.requests.filter(({ path }) => /zip|secrets/.test(path))).toEqual([]);
});

// The code tells how far readBox came. A hello that doesn't arrive makes the box unreachable, one
// that arrives without a needed field makes it incompatible. From then on any trouble with the
// manifest is 'manifest-invalid', even if the connection is at fault.
test.each<[Switches, string]>([
  [{ status: 500 }, 'box-unreachable'],
  [{ redirect: '/api/v1/skills/manifest', on: '/api/v1/hello' }, 'box-unreachable'],
  [{ cut: true }, 'box-unreachable'],
  [{ leaveOut: 'site.location' }, 'box-incompatible'],
  [{ on: '/api/v1/skills/manifest', cut: true }, 'manifest-invalid'],
  [{ on: '/api/v1/skills/manifest', trickle: true }, 'manifest-invalid'],
])('a box with %j changes nothing', async (switches, code) => {
  const { connect, files } = await office({ switches });
  const before = files();
  expect(await connect()).toMatchObject({ status: 'failed', code });
  expect(files()).toEqual(before);
});

// The new revision makes the stored secret count as out of date, and the request for the new one
// breaks off. kb therefore goes on with its earlier settings and the old value, while the added
// skill arrives as usual.
test('a box that keeps its secrets back costs only the service that needs one', async () => {
  const { box, connect, sync, setting, read } = await office();
  await connect();
  const env = read('.env');
  box.secrets = { revision: 'r2', values: { BOX_KB_TOKEN: 'new' } };
  box.skills.push(sharedSkill('travel'));
  box.switches = { on: '/api/v1/mcp-secrets', cut: true };
  expect(await sync()).toMatchObject({
    status: 'committed',
    snapshot: {
      mcpServers: [{ state: 'retained', code: 'mcp-secrets-unavailable' }, { state: 'configured' }],
      skillCount: 2,
    },
  });
  expect([Object.keys(setting('mcp_servers') ?? {}), read('.env')]).toEqual([['box-kb', 'box-video'], env]);
});

// The three faults are found at different points: in the package itself, in what Python can
// import, and in the command, which prepareServices turns down before it prepares anything.
test.each([
  ['a wrong hash', { wrongHash: true }, 'mcp-package-invalid'],
  ['a module that Python lacks', { requires: ['no_such_module'] }, 'mcp-runtime-missing'],
  ['another command', { command: 'sh' }, 'mcp-config-failed'],
])('a service with %s is left out alone, with its secret', async (_, fault, code) => {
  const { box, connect, read, setting, files } = await office();
  // Replaces kb alone; video stays in second place as the sound neighbour.
  box.services?.splice(0, 1, pythonService('kb', fault));
  expect(await connect()).toMatchObject({
    status: 'committed',
    snapshot: { skillCount: 1, mcpServers: [{ state: 'unavailable', code }, { state: 'configured' }] },
  });
  expect(Object.keys(setting('mcp_servers') ?? {})).toEqual(['box-video']);
  // A service that is left out brings no secret into .env, and no package folder stays behind
  // either.
  expect(read('.env')).toBe(ENV);
  expect(Object.keys(files()).filter((path) => path.startsWith('managed-mcp'))).toEqual([]);
});

test('a read-only .env costs only the service that needs a secret, and keeps no other change back', async () => {
  const { box, root, read, session, connect } = await office();
  const lock = (isLocked: boolean) => chmodSync(join(root, '.env'), isLocked ? 0o400 : 0o600);
  // Gives the status, then one word for each service, its code if it has one and its state if not,
  // and last the number of skills.
  const outcome = async () => {
    const { status, snapshot } = await connect();
    return [status, ...(snapshot?.mcpServers?.map(({ code, state }) => code ?? state) ?? []), snapshot?.skillCount];
  };
  lock(true);
  expect(await outcome()).toEqual(['committed', 'mcp-secret-unwritable', 'configured', 1]);
  lock(false);
  expect(await outcome()).toEqual(['committed', 'configured', 'configured', 1]);
  // With .env locked again, the box withdraws its services. The run and the disconnect both
  // succeed and config.yaml returns to its first text, but the secret's line has to stay, since
  // the file can't be written.
  lock(true);
  box.services = [];
  expect(await outcome()).toEqual(['committed', 1]);
  expect(await session().disconnect('B1')).toBe('committed');
  expect([read('config.yaml'), read('.env').includes(SECRET)]).toEqual([CONFIG, true]);
});

// The record of a secret holds only while its line is as it was written. Once the user has changed
// the value, kb is in conflict and the added skill still arrives.
test("an edited secret is the user's: only its service is in conflict, and the disconnect leaves it", async () => {
  const { box, root, connect, sync, session, read, write } = await office();
  await connect();
  const edited = read('.env').replace(SECRET, 'my own');
  write('.env', edited);
  box.skills.push(sharedSkill('travel'));
  expect(await sync()).toMatchObject({
    status: 'committed',
    snapshot: { mcpServers: [{ name: 'kb', state: 'conflict' }, { state: 'configured' }], skillCount: 2 },
  });
  // With the record gone, the disconnect has no claim on the line and leaves the edited value
  // alone.
  expect(profileOwnership(root, root).secrets).toEqual([]);
  expect(await session().disconnect('B1')).toBe('committed');
  expect(read('.env')).toBe(edited);
});

// The revision is the same as before, so the missing line alone must lead to the fetch:
// storedVariables counts a record only if .env bears it out.
test('a deleted secret comes back', async () => {
  const { connect, sync, read, write } = await office();
  await connect();
  write('.env', ENV);
  expect((await sync()).status).toBe('committed');
  expect(read('.env')).toContain(SECRET);
});

// Both names are those the box's own entries would get, so the model and kb meet something that is
// already there.
test("the user's own server and provider of the box's names stay, and the rest arrives", async () => {
  const mine =
    'custom_providers:\n  - {name: quorvel-box-chat, model: mine}\nmcp_servers:\n  box-kb: {command: mine}\n';
  const { connect, read } = await office({}, { 'config.yaml': mine });
  expect(await connect()).toMatchObject({
    status: 'committed',
    snapshot: {
      models: [{ configured: false, code: 'mcp-config-conflict' }],
      mcpServers: [{ name: 'kb', state: 'conflict' }, { state: 'configured' }],
      skillCount: 1,
    },
  });
  // The file still begins with the user's text, byte for byte; what the box adds comes after it.
  // kb is in conflict, so its secret isn't written.
  expect(read('config.yaml').slice(0, mine.length)).toBe(mine);
  expect(read('.env')).toBe(ENV);
});

// The session lets the update begin but reports that the engine hasn't taken it over, hence
// 'saved' and not 'committed'. The withdrawals must come with this first result, because the next
// run finds nothing left to withdraw.
test('what the box withdraws goes and is told once, also while an engine has yet to take it over', async () => {
  const { box, connect, sync, session, read, files } = await office();
  await connect();
  Object.assign(box, { models: [], services: [], skills: [] });
  const running = session({ beginUpdate: () => () => {}, runtimeAdoption: () => 'pending' });
  // The skill is removed as well but isn't listed: toMatchObject wants arrays of equal length, so
  // these three are the whole list.
  expect(await sync({ session: running })).toMatchObject({
    status: 'saved',
    withdrawals: [
      { kind: 'model', name: 'practice（quorvel-box-chat）' },
      { kind: 'mcp', name: 'kb' },
      { kind: 'mcp', name: 'video' },
    ],
  });
  expect(read('.env')).toBe(ENV);
  expect(files()).not.toHaveProperty(['managed-skills/minutes/SKILL.md']);
  expect((await sync()).withdrawals).toBeUndefined();
});

test('a busy engine lets the services wait; a cancel keeps the models and leaves no stage', async () => {
  const { box, sync, session, files } = await office();
  // The first call of beginUpdate is let in and the second is not. The models are thus saved while
  // the services have to wait for the engine.
  const admissions = [() => {}, undefined];
  expect(
    await sync({ address: box.address, session: session({ beginUpdate: () => admissions.shift() }) }),
  ).toMatchObject({
    status: 'runtime-busy',
    snapshot: { models: [{ configured: true }], mcpServers: [{ stage: 'awaiting-reply' }, { state: 'pending' }] },
  });
  const before = files();
  // The skill's download now drags on, which gives the cancel a moment to strike. The poll waits
  // until the box has been asked for it, so that the run is past its models by then.
  box.switches = { on: '/api/v1/skills/minutes', trickle: true };
  box.requests = [];
  const cancel = new AbortController();
  const result = sync({ signal: cancel.signal });
  await expect.poll(() => box.requests.at(-1)?.path).toMatch(/minutes/);
  cancel.abort();
  expect(await result).toMatchObject({ status: 'stopped', code: 'background-cancelled' });
  // Polled rather than compared at once, so the folder may settle a moment after the result.
  await expect.poll(files).toEqual(before);
});

// The reply takes 9 seconds and a run waits 3, so no single run could see it through. It can come
// only from work that outlives its run, which is why the passes share one session.
test('a package that is slow holds up only itself, and goes on between two runs', async () => {
  const { box, sync, session } = await office({
    services: [pythonService('slow'), { name: 'video', url: 'http://127.0.0.1:1/mcp' }],
    switches: { on: '/api/v1/mcp-packages/slow', delayMs: 9000 },
  });
  const request = { address: box.address, patienceMs: 3000, session: session() };
  const pass = async () => {
    const { snapshot, unfinished } = await sync(request);
    return [Boolean(unfinished), ...(snapshot?.mcpServers ?? []).map(({ state, code }) => code ?? state)];
  };
  expect(await pass()).toEqual([true, 'mcp-package-late', 'configured']);
  await expect.poll(pass).toEqual([false, 'configured', 'configured']);
});

// The first run is cancelled while it waits. Of the two after it, the first waits its 500 ms and
// the second must not wait again for the same package, however much patience it has.
test('a package is waited for once, and no longer than until a cancel', async () => {
  const { box, sync, session } = await office({ switches: { on: '/api/v1/mcp-packages', trickle: true } });
  const request = { address: box.address, session: session() };
  const cancel = new AbortController();
  const begun = performance.now();
  const waiting = sync({ ...request, signal: cancel.signal });
  await expect.poll(() => box.requests.at(-1)?.path).toMatch(/mcp-packages/);
  cancel.abort();
  expect(await waiting).toMatchObject({ code: 'background-cancelled' });

  for (const patienceMs of [500, 30_000]) {
    const { snapshot } = await sync({ ...request, patienceMs });
    expect(snapshot?.mcpServers).toMatchObject([{ code: 'mcp-package-late' }, { state: 'configured' }]);
  }
  // A second full wait would break this limit by itself, since services.ts allows 15 seconds at
  // most. The two requests are one for the cancelled run and one for the other two together.
  expect(performance.now() - begun).toBeLessThan(15_000);
  expect(box.requests.filter(({ path }) => path.includes('mcp-packages'))).toHaveLength(2);
});

// This Python needs 1.5 seconds for each start and a run waits 1. If the second run checked the
// package anew it would be late again, so it has to take up the result that unfinished stood for.
test('a package that is slow to check each time comes into force all the same', async () => {
  const { box, root, write, sync, session } = await office({ services: [pythonService('kb')] });
  const python = join(root, 'slow-python');
  write('slow-python', '#!/bin/sh\nsleep 1.5\nexec /usr/bin/python3 "$@"\n');
  chmodSync(python, 0o755);
  const request = { address: box.address, patienceMs: 1000, pythonPath: python, session: session() };
  const { unfinished } = await sync(request);
  await unfinished;
  expect((await sync(request)).snapshot?.mcpServers).toMatchObject([{ state: 'configured' }]);
});

// The box is mended only after the first run has returned. What broke off before then must not
// count as final, or the skill would be missing from the second run.
test('a download that breaks off, as when the computer sleeps, is begun anew', async () => {
  const { box, sync, session } = await office({ switches: { on: '/api/v1/skills/minutes', cut: true } });
  const request = { address: box.address, patienceMs: 1000, session: session() };
  const { unfinished } = await sync(request);
  box.switches = {};
  await unfinished;
  expect((await sync(request)).snapshot?.skills).toMatchObject([{ id: 'minutes' }]);
});

// Four downloads drag on when the box replaces them all with one new skill. The old ones must
// neither be waited for nor stand in its way.
test('what the box has withdrawn meanwhile keeps nothing new back', async () => {
  const slow = ['a', 'b', 'c', 'd'].map((id) => sharedSkill(`slow-${id}`));
  const { box, sync, session } = await office({
    services: [],
    skills: slow,
    switches: { on: '/api/v1/skills/slow', trickle: true },
  });
  const request = { address: box.address, patienceMs: 1000, session: session() };
  await sync(request);
  box.skills.splice(0, 4, sharedSkill('new'));
  const { unfinished } = await sync(request);
  // The time limit keeps the test from hanging if the work left over from the run doesn't end.
  await Promise.race([unfinished, wait(3000)]);
  expect((await sync(request)).snapshot?.skills).toMatchObject([{ id: 'new' }]);
});

// The reply comes after 2.5 seconds, too late for a run that waits 1, and the hash turns out
// wrong. The verdict has to be kept for a later run: fetching again would make the package late
// each time and the user would never learn the reason.
test('a slow package that turns out to be no good is not fetched again and again', async () => {
  const { box, sync, session } = await office({
    services: [pythonService('slow', { wrongHash: true })],
    switches: { on: '/api/v1/mcp-packages/slow', delayMs: 2500 },
  });
  const request = { address: box.address, patienceMs: 1000, session: session() };
  const pass = async () => {
    const { snapshot, unfinished } = await sync(request);
    return [Boolean(unfinished), snapshot?.mcpServers?.[0]?.code];
  };
  expect(await pass()).toEqual([true, 'mcp-package-late']);
  await expect.poll(pass).toEqual([false, 'mcp-package-invalid']);
  expect(box.requests.filter(({ path }) => path.includes('mcp-packages'))).toHaveLength(1);
});

// The first run ends with the quick skill in place and the slow one, at 5 seconds, still on its
// way; video doesn't wait for either. The second run finds both, and the single request shows that
// it used the download already begun.
test('skills that are slow keep nothing back, and go on between two runs', async () => {
  const { box, sync, session } = await office({
    services: [{ name: 'video', url: 'http://127.0.0.1:1/mcp' }],
    skills: [sharedSkill('slow'), sharedSkill('quick')],
    switches: { on: '/api/v1/skills/slow', delayMs: 5000 },
  });
  const request = { address: box.address, patienceMs: 1000, session: session() };
  const pass = async () => {
    const { snapshot, unfinished } = await sync(request);
    return [unfinished, snapshot?.features.video.state, snapshot?.features.skills.state, snapshot?.skillCount];
  };
  const [unfinished, ...first] = await pass();
  expect(first).toEqual(['configured', 'preparing', 1]);
  await unfinished;
  expect(await pass()).toEqual([undefined, 'configured', 'configured', 2]);
  expect(box.requests.filter(({ path }) => path.includes('skills/slow'))).toHaveLength(1);
});

test('slow skills are not fetched again and again for settings that can’t be written', async () => {
  const { box, root, sync } = await office({ switches: { on: '/api/v1/skills/minutes', delayMs: 2000 } });
  // Locked only now, when the models are written, so that it is the later writing that fails.
  // fail() empties putOff, which leaves no unfinished: whoever waits for it to run again would
  // otherwise meet the same failure over and over.
  const onModelsReady = () => chmodSync(join(root, 'config.yaml'), 0o444);
  const { status, unfinished } = await sync({ address: box.address, patienceMs: 500, onModelsReady });
  expect([status, unfinished]).toEqual(['failed', undefined]);
});

// Before any connect there is no record to follow, so a sync without an address has nothing to do.
test('a box that has moved is followed by its serial; another at its old address is not taken for it', async () => {
  const { box, root, connect, sync, setting } = await office();
  expect(await sync()).toEqual({ status: 'not-connected' });
  await connect();
  // The address still answers, but with another serial. The run fails and reports the mismatch
  // instead of taking over the stranger's models.
  box.serial = 'B2';
  expect(await sync()).toMatchObject({
    code: 'box-unreachable',
    discoveredBoxes: [{ connectionError: 'identity-mismatch' }],
  });
  // The box of the first serial now answers elsewhere. This run reports the new address and the
  // record follows; the settings are looked at after one more sync.
  const { address } = await runningBox('B1');
  expect(await sync({ address, expectedSerial: 'B1' })).toMatchObject({ status: 'address-updated' });
  expect(readSharedBox(root)).toEqual({ address, serialNumber: 'B1' });
  await sync();
  expect(JSON.stringify(setting('custom_providers'))).toContain(address);
});

// Files beside the sources mean that the folder is no longer what was unpacked. The service then
// moves to a second folder, so that '.../python' becomes '...-source-only/python', and the first
// is left as it is.
test('a cached package is never repaired; one that gained bytecode gets a clean copy', async () => {
  const { connect, sync, setting } = await office();
  await connect();
  const folder = () => String(setting('mcp_servers.box-kb.env.PYTHONPATH'));
  const first = folder();
  mkdirSync(join(first, '__pycache__'));
  appendFileSync(join(first, '__pycache__/box_kb.cpython-311.pyc'), 'compiled');
  expect((await sync()).status).toBe('committed');
  expect(folder()).toBe(first.replace(/\/python$/, '-source-only/python'));
  // Here a source file itself has changed, in the second folder. That is reported as an invalid
  // package and not put right.
  appendFileSync(join(folder(), 'box_kb.py'), '# changed');
  expect((await sync()).snapshot?.mcpServers).toMatchObject([{ code: 'mcp-package-invalid' }, { state: 'configured' }]);
});

test("an edited or deleted skill is put right; a failed update keeps the old one; a stranger's folder stays, and costs only its skill", async () => {
  const { box, root, connect, sync, read, write } = await office({ services: [] });
  await connect();
  const [file, text] = ['managed-skills/minutes/SKILL.md', read('managed-skills/minutes/SKILL.md')];
  // Each damage starts from a sound skill, because the sync in the loop has repaired the one
  // before. The last leaves the text as it was and gives the file a second name, through which it
  // could be changed from outside; that counts as damage too.
  const damages = [
    () => write(file, 'edited'),
    () => rmSync(join(root, 'managed-skills'), { recursive: true }),
    () => rmSync(join(root, file)),
    () => linkSync(join(root, file), join(root, 'backup')),
  ];
  for (const damage of damages) {
    damage();
    expect([(await sync()).status, read(file)]).toEqual(['committed', text]);
  }
  // Three ways to fail: SKILL.md lies a folder too deep, a path leads out of the skill's folder,
  // and the skill asks for a newer client. The update of minutes fails, so its version 1.0.0
  // stays.
  box.skills = [
    sharedSkill('minutes', { version: '2.0.0', files: { 'inner/SKILL.md': text } }),
    sharedSkill('escape', { files: { 'SKILL.md': text, '../../outside': 'x' } }),
    sharedSkill('future', { minClientVersion: '0.10.0' }),
  ];
  expect((await sync()).snapshot).toMatchObject({
    skills: [{ id: 'minutes', version: '1.0.0' }],
    failedSkills: [{ code: 'unpack-failed' }, { code: 'unpack-failed' }, { code: 'incompatible-client' }],
  });
  // The folder was there before the skill, so it belongs to the user. future is usable now and
  // still has to give way, while other arrives beside it.
  write('managed-skills/future/SKILL.md', 'mine');
  box.skills = [sharedSkill('future'), sharedSkill('other')];
  expect(await sync()).toMatchObject({
    status: 'committed',
    snapshot: { skills: [{ id: 'other' }], failedSkills: [{ id: 'future', code: 'unpack-failed' }] },
  });
  expect(read('managed-skills/future/SKILL.md')).toBe('mine');
});

// Without services no secret is added, so .env holds the id's line and nothing else. The set has
// one member only if both connects sent the same id and it is the one that was saved.
test('an empty install id is filled once', async () => {
  const { box, connect, read } = await office({ services: [] }, { '.env': 'QUORVEL_INSTALL_ID=\n' });
  expect((await connect()).status).toBe('committed');
  await connect();
  expect(new Set(box.requests.map(({ device }) => `QUORVEL_INSTALL_ID=${device}\n`))).toEqual(new Set([read('.env')]));
});

// While .env is locked the id must come from config.yaml. Once the file can be written, the
// computer must still go by that id and not get a new one, or the box would take it for another
// device.
test('a box knows the computer by the id that config.yaml keeps for a read-only .env', async () => {
  const { box, root, connect } = await office({}, { '.env': '', 'config.yaml': 'QUORVEL_INSTALL_ID: device-2\n' });
  chmodSync(join(root, '.env'), 0o400);
  expect((await connect()).status).toBe('committed');
  chmodSync(join(root, '.env'), 0o600);
  await connect();
  expect([...new Set(box.requests.map(({ device }) => device))]).toEqual(['device-2']);
});

// Needs a process of its own, as the switch for the proxy and its address have to be there when
// Node starts. With -e there is no script path, so the first word after the program is
// process.argv[1].
test("the machine's proxy never sees a request", async () => {
  const { box, root } = await office();
  const proxied: unknown[] = [];
  const proxy = createServer(({ url }, response) => response.end(String(proxied.push(url)))).listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  const HTTP_PROXY = `http://127.0.0.1:${(proxy.address() as { port: number }).port}`;
  const program = `const { synchronizeWith } = await import(process.argv[1]);
    console.log((await synchronizeWith(process.argv[2], { address: process.argv[3] })).status);`;
  const words = [
    '--use-env-proxy',
    '-e',
    program,
    join(import.meta.dirname, '../at-once.fixture.ts'),
    root,
    box.address,
  ];
  const { stdout } = await promisify(execFile)(process.execPath, words, { env: { HTTP_PROXY } }).finally(() =>
    proxy.close(),
  );
  // The last line of the output is the status; whatever is logged before it doesn't matter. The
  // empty list shows that the requests went straight to the box.
  expect([stdout.trim().split('\n').at(-1), proxied]).toEqual(['committed', []]);
});

// The clone starts with copies of the box's entries and its secret. The disconnect must clear them
// from both profiles, whether or not the clone has had a run of its own in between.
test.each([true, false])('what a clone took from the box stays the box’s (synchronised since: %s)', async (synced) => {
  const { root, connect, sync, session, read } = await office();
  await connect();
  // createProfile is given no folder, so the environment has to point it to this test's own.
  vi.stubEnv('OSTREL_HOME', root);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await createProfile('twin', 'default')).toMatchObject({ success: true });
  if (synced)
    expect(await sync({ profileDir: join(root, 'profiles/twin') })).toMatchObject({ status: (await sync()).status });
  await session().disconnect('B1');
  expect([read('profiles/twin/config.yaml'), read('profiles/twin/.env')]).toEqual([CONFIG, ENV]);
});

// Of the old record just the profile's bindings come along, without the shared box. They let the
// copied entries be recognised as the box's; otherwise they would look like the user's own and be
// in conflict.
test('a profile restored on a new machine with its record connects without conflict or a trace of the old one', async () => {
  const old = await office();
  await old.connect();
  const { profileBindings } = JSON.parse(old.read('intranet-managed.json'));
  const fresh = dataRoot({
    'config.yaml': old.read('config.yaml'),
    '.env': old.read('.env'),
    'intranet-managed.json': JSON.stringify({ schemaVersion: 1, profileBindings }),
  });
  const { status, snapshot } = await fresh.sync({ address: old.box.address });
  const configured = { state: 'configured' };
  expect([status, snapshot?.features]).toMatchObject(['committed', { models: configured, knowledgeBase: configured }]);
  // The settings contain paths below the data folder. They must now all lead to the new one, so
  // the old file with its root replaced is what is expected. Both are compared as parsed values,
  // not as text.
  const moved = old.read('config.yaml').replaceAll(old.root, fresh.root);
  expect(openYaml(fresh.read('config.yaml')).get([])).toEqual(openYaml(moved).get([]));
});

// The odd entries stand for things that were sound at the connect. They must not be taken for
// withdrawn: the provider, the service, the secret and the earlier version of the skill stay in
// use.
test('an odd entry costs only itself, and what it had brought stays', async () => {
  const { box, connect, sync, files, read, setting } = await office();
  await connect();
  const odd = (entry: object) => entry as never;
  const [, video] = box.services ?? [];
  const [model] = box.models;
  // kb has a type that isn't known and the last has a number for a name; video is unchanged and
  // goes through odd() just for its type.
  box.services = [odd({ name: 'kb', type: 'docker' }), odd(video ?? {}), odd({ name: 7 })];
  box.models = [
    odd({ ...model, state: 'asleep' }),
    odd({ ...model, groupKey: 'words', kind: 'embedding' }),
    odd({ ...model, groupKey: 'constructor' }),
  ];
  box.skills = [sharedSkill('minutes', { version: '1.2' }), sharedSkill('travel')];
  box.notices = [odd({ id: 'n', body: '', publishedAt: 'soon' })];
  const { snapshot, withdrawals } = await sync();
  expect([snapshot, withdrawals]).toMatchObject([
    {
      models: [{ groupKey: 'chat', code: 'entry-invalid' }, { groupKey: 'constructor' }],
      mcpServers: [
        { state: 'configured' },
        { name: 'kb', state: 'retained', code: 'entry-invalid' },
        { state: 'unavailable' },
      ],
      skills: [{ id: 'travel' }, { id: 'minutes', version: '1.0.0' }],
      failedSkills: [{ id: 'minutes' }],
      oddNotices: 1,
    },
    undefined,
  ]);
  expect([setting('custom_providers'), Object.keys(setting('mcp_servers') ?? {})]).toMatchObject([
    [{ name: 'home' }, { name: 'quorvel-box-chat' }],
    ['box-kb', 'box-video'],
  ]);
  expect(read('.env')).toContain(SECRET);
  const before = files();
  // Odd entries that are still there must not make each run write again.
  expect([(await sync()).status, files()]).toEqual(['unchanged', before]);
});

// The model in use is number 3000, far beyond the first 500, and comes in addition to them: 501
// are kept and 4000 - 501 = 3499 are counted as excess. Its provider stands last, at index 500.
test('of thousands of models the first 500 come, and those in use', async () => {
  const one = { displayName: 'Office model', state: 'ready' } as const;
  const models = Array.from({ length: 4000 }, (_, index) => ({
    ...one,
    groupKey: `g${index}`,
    modelName: `m${index}`,
  }));
  const config = 'model: {provider: custom:quorvel-box-g3000, default: m3000}\n';
  const { connect, setting } = await office({ models, services: [] }, { 'config.yaml': config });
  const { snapshot, withdrawals } = await connect();
  expect([snapshot?.models.length, snapshot?.excessModels, withdrawals]).toEqual([501, 3499, undefined]);
  expect(setting('custom_providers')).toMatchObject({ length: 501, 500: { name: 'quorvel-box-g3000' } });
});
