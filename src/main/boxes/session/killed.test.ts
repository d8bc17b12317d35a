/*
 * Checks that a process killed at a change of the disk leaves a data root which the next start
 * settles as wholly old or wholly new. The fixture is bundled once, `connected` synchronizes a
 * fresh home with a box in a child process, and `statesAfterKills` repeats one call, killing it
 * one step later each time. Each test compares the distinct states with exactly the two it
 * expects, so a mixture would show up as an extra element.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { build } from 'vite';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { type Box, sharedSkill } from '../../../../peers/box/record.ts';
import { killedAtStep } from '../../roots/killed-at-step.fixture.ts';
import { dataRoot, loopbackAddress } from '../office.fixture.ts';
import { createSkillStore } from '../skills/store.ts';

let bundled = '';

// Some hundred processes load it, which from the sources takes each a second.
beforeAll(async () => {
  const outDir = mkdtempSync(join(tmpdir(), 'quorvel-killed-'));
  const output = { entryFileNames: 'at-once.mjs' };
  const ssr = join(import.meta.dirname, '../at-once.fixture.ts');
  await build({
    configFile: false,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: { ssr, outDir, target: 'esnext', rolldownOptions: { output } },
  });
  // Kept relative to the `roots` folder, where the fixture behind `killedAtStep` lies.
  bundled = relative(join(import.meta.dirname, '../../roots'), join(outDir, output.entryFileNames));
  return () => rmSync(outDir, { recursive: true });
});

const service = { name: 'kb', url: 'http://127.0.0.1:1/mcp', secretEnv: ['TOKEN'] };

/** In a process of its own: this one stands still while it waits for the killed one. */
async function connected() {
  const address = loopbackAddress();
  const box: ChildProcess = spawn(process.execPath, [
    join(import.meta.dirname, '../../../../peers/box/server.ts'),
    '--address',
    address,
  ]);
  onTestFinished(() => void box.stdin?.end());
  const answer = () => once(box.stdout ?? box, 'data');
  await answer();
  // One message is one line of JSON. The listener is attached in the same turn as the write, so
  // the reply can't slip by before it.
  const publish = (news: Partial<Box>) => box.stdin?.write(`${JSON.stringify(news)}\n`) && answer();
  await publish({
    services: [service],
    secrets: { revision: 'r1', values: { TOKEN: 'one' } },
    skills: [sharedSkill('kept'), sharedSkill('withdrawn')],
  });
  const home = dataRoot({ 'config.yaml': '# Mine.\n' });
  await home.sync({ address });
  return { ...home, publish };
}

/** Kills the call at each change of the disk. Answers the different states that the next start left, in their order. */
async function statesAfterKills(home: ReturnType<typeof dataRoot>, call: string, ...values: unknown[]) {
  // The starting state is kept in a second root, because each round wipes the home and needs the
  // same start again.
  const saved = dataRoot().root;
  cpSync(home.root, saved, { recursive: true });
  const states = new Set<string>();
  // Ends with the first run that wasn't killed, whose state is collected too. If steps 0 to 2 kill
  // the call and step 3 lets it finish, four states go into the set, which keeps the different
  // ones in the order they first appeared.
  for (let [step, isKilled] = [0, true]; isKilled; step += 1) {
    rmSync(home.root, { recursive: true });
    cpSync(saved, home.root, { recursive: true });
    isKilled = killedAtStep(step, bundled, call, home.root, ...values);
    // The start does the recovery, so the state is read only after it. A journal it couldn't
    // settle would fail here, with the step in the message.
    expect(await home.session().start(), `step ${step}`).toBe('ready');
    states.add(stateOf(home));
  }
  return [...states];
}

/**
 * Times differ from run to run and would make each state look new, so they are blanked out.
 */
const stateOf = (home: ReturnType<typeof dataRoot>) =>
  JSON.stringify(home.files()).replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, 'TIME');

test('settings, secret and manifest are all old or all new', async () => {
  const home = await connected();
  await home.publish({
    services: [{ ...service, url: 'http://127.0.0.1:2/mcp' }],
    secrets: { revision: 'r2', values: { TOKEN: 'two' } },
  });
  // A `beginUpdate` without a release ends an ordinary apply as `runtime-busy` before its commit,
  // so the settings written are still those of r1 when `old` is taken.
  home.allow(await home.sync({ session: home.session({ beginUpdate: () => undefined }) }));
  const old = stateOf(home);
  // The second `stateOf` runs after the awaited loop, so it describes the home that the unkilled
  // run has left.
  expect(await statesAfterKills(home, 'synchronizeWith')).toEqual([old, stateOf(home)]);
  // Shows that the last state really is the new one. The secret is looked for first because `.env`
  // stands first in the joined text, and the `s` flag lets the pattern cross lines.
  expect(home.read('.env') + home.read('config.yaml')).toMatch(/"two".*:2\/mcp/s);
});

test('skills that come, change and go are all old or all new', async () => {
  const home = await connected();
  const files = { ...sharedSkill('kept').files, 'more.md': 'More' };
  await home.publish({ skills: [sharedSkill('kept', { version: '2.0.0', files }), sharedSkill('added')] });
  // The profile's own record is a change apart, and is made here so that only the skills are left.
  await home.sync({
    session: home.session({ skillStore: { ...createSkillStore(home.root), apply: async () => 'failed' } }),
  });
  const old = stateOf(home);
  expect(await statesAfterKills(home, 'synchronizeWith')).toEqual([old, stateOf(home)]);
  expect(home.read('managed-skills/kept/more.md')).toBe('More');
});

test('an edited skill that is put right, which changes no byte of the manifest', async () => {
  const home = await connected();
  // Taken before the edit, so the repair has to bring back exactly this state and not just some
  // valid one.
  const whole = stateOf(home);
  home.write('managed-skills/kept/SKILL.md', 'Edited');
  const edited = stateOf(home);
  expect(await statesAfterKills(home, 'synchronizeWith')).toEqual([edited, whole]);
});

test('a disconnect takes all or nothing', async () => {
  const home = await connected();
  const old = stateOf(home);
  expect(await statesAfterKills(home, 'disconnectFrom', 'B1')).toEqual([old, stateOf(home)]);
  // The user's own comment survives, and nothing of the service remains beside it.
  expect(home.read('config.yaml')).toBe('# Mine.\n');
});
