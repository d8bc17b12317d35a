/*
 * Runs the planners on text alone and compares what comes out. Most cases turn a box record into a
 * hello, plan it, and parse the resulting config again to look at single settings. A plan's config
 * and manifest can be handed to the next plan as its input, which is how changed models and a
 * switch of boxes are played through. The later cases call the secret planners directly with
 * `.env` text.
 */
import { expect, test } from 'vitest';
import { hello } from '../../../../peers/box/messages.ts';
import { type Box, boxRecord, pythonService } from '../../../../peers/box/record.ts';
import { emptyBinding } from '../../box-manifest/manifest.ts';
import { parseEnv } from '../../engine-files/index.ts';
import { openYaml } from '../../shared-files/index.ts';
import { type LocalMcpServer, parseMcp } from '../wire/mcp-servers.ts';
import { forgetLeftRoutes } from './entries.ts';
import { planManagedConfig } from './plan.ts';
import { planSecrets } from './secret-lines.ts';
import { planSecretStage } from './secret-stage.ts';
import type { PlannerInput } from './types.ts';

const model = (groupKey: string, modelName = 'm') => ({
  groupKey,
  modelName,
  displayName: groupKey,
  state: 'ready' as const,
});

function plan(box: Partial<Box>, { configYaml = '', manifest = emptyBinding(), ...more }: Partial<PlannerInput> = {}) {
  // `more` is spread first, so that a former plan passed in whole can't replace the hello or the
  // distribution.
  const planned = planManagedConfig({
    ...more,
    distribution: 'online',
    hello: hello(boxRecord('10.0.0.5', 'B1', box)),
    configYaml,
    manifest,
  });
  return { ...planned, setting: (path: string) => openYaml(planned.configYaml).get(path) };
}

test("rows that change and go leave the user's rows between them as they are, and the chosen model follows", () => {
  const first = plan({ models: [model('a'), model('b')] });
  const mine = '  # Mine.\n  - name: home  # here\n    model: x\n';
  const rows = first.configYaml.replace('  - name: quorvel-box-b', (row) => mine + row);
  // The side task runs on `a`, which the second hello drops; the chosen model is `b`, which it
  // renames.
  const tasks = 'auxiliary:\n  vision: {provider: quorvel-box-a, model: m, base_url: http://10.0.0.5/}\n';
  const configYaml = `${tasks}model:\n  provider: custom:quorvel-box-b  # chosen\n  default: m\n${rows}`;
  const second = plan({ models: [model('b', 'newer'), model('c')] }, { configYaml, manifest: first.manifest });
  // The rows start as a, home, b. Removing `a` leaves home at 0 and `b` at 1, where `b` is edited
  // in place; `c` is appended at 2.
  expect(second.setting('custom_providers')).toMatchObject([
    { name: 'home' },
    { model: 'newer' },
    { name: 'quorvel-box-c' },
  ]);
  expect(second.setting('auxiliary.vision')).toEqual({ provider: 'auto', model: '', base_url: '' });
  expect(second.configYaml).toContain(mine);
  expect(second.configYaml).toMatch(/# chosen\n {2}default: "?newer/);
});

// Each case gives a title, the model's provider, further YAML, and the fields that remain under
// `model`. Where the last is undefined, the text must not change at all.
test.each([
  ['a box that is gone', 'custom:quorvel-box-chat', '', ['provider', 'default', 'context_length']],
  ['one with a row', 'quorvel-box-chat', 'custom_providers: [{name: quorvel-box-chat}]', undefined],
  [
    'one that the engine writes otherwise',
    'custom:quorvel-box-chat',
    'custom_providers: [{name: quorvel-box-Chat}]',
    undefined,
  ],
  ['a provider of the user’s by such a name', 'quorvel-box-chat', 'providers: {quorvel-box-chat: {}}', undefined],
  ['any other provider', 'custom:mine', '', undefined],
])('the address beside the model of %s', (_, provider, rows, left) => {
  const address = 'base_url: "http://10.0.0.5/v1", api_key: k, supports_vision: true';
  const config = openYaml(`model: {provider: "${provider}", default: m, context_length: 9, ${address}}\n${rows}\n`);
  const before = config.text();
  forgetLeftRoutes(config);
  if (left) expect(Object.keys(config.get('model') as object)).toEqual(left);
  else expect(config.text()).toBe(before);
  // A disconnect takes the provider and the model name as well. The address fields are already
  // gone by then, so removing them twice must do no harm.
  forgetLeftRoutes(config, true);
  if (left) expect(config.get('model')).toEqual({ context_length: 9 });
});

test('another box takes over only with its evidence; an older box that is switching keeps its row', () => {
  const first = plan({ olderHello: true });
  // The empty list comes from the box that is already active, so it reads as a pause between
  // models and not as a withdrawal.
  expect(plan({ olderHello: true, models: [] }, first).configYaml).toBe(first.configYaml);
  expect(plan({ serial: 'B2' }, first).status).toBe('blocked');
  const switchEvidence = { boxSerialNumber: 'B2', skillManifestValidated: true };
  // Matching against an array also checks its length: B1's row must be gone, not just joined by
  // B2's.
  expect(plan({ serial: 'B2' }, { ...first, switchEvidence }).setting('custom_providers')).toMatchObject([
    { name: 'quorvel-box-chat' },
  ]);
});

// A list at the top, YAML that can't be parsed, and three known places that hold a value of the
// wrong shape.
test.each(['- a list\n', 'a: [\n', 'custom_providers: text\n', 'providers: 3\n', 'model: text\n'])(
  '%j blocks the plan',
  (configYaml) => {
    expect(plan({}, { configYaml })).toMatchObject({ status: 'blocked', configYaml });
  },
);

test("a box's texts can't reach beyond their own fields", () => {
  // Pasted into YAML as it stands, this would end its line and open an `approvals` mapping.
  const nasty = 'x\napprovals:\n  mode: off # "\'';
  const { setting } = plan({
    models: [model('a.b: c', nasty)],
    services: [{ name: 'x.y', url: 'http://h/', headers: { 'a.b': nasty } }],
  });
  // Compares the whole document, so a stray key at any level fails. Dots in the names must not
  // split them into levels either.
  expect(setting('')).toEqual({
    custom_providers: [expect.objectContaining({ name: 'quorvel-box-a.b: c', model: nasty })],
    mcp_servers: { 'box-x.y': { url: 'http://h/', headers: { 'a.b': nasty } } },
  });
});

test.each([
  [{}, {}, undefined],
  [{ env: { PYTHONPATH: '/elsewhere' } }, {}, 'mcp-config-failed'],
  [{ env: { BOX_KB_TOKEN: 'in the clear' } }, {}, 'mcp-config-failed'],
  [{}, { imported: [] }, 'mcp-runtime-missing'],
])('a local service with %j, prepared as %j: %s', (fault, preparation, code) => {
  const services = [pythonService('kb', fault)];
  // Parsed from the same service as the plan's hello, so that the prepared package matches what is
  // listed there.
  const [listed] = parseMcp(hello(boxRecord('10.0.0.5', 'B1', { services })).mcpServers) as [LocalMcpServer];
  const place = { boxSerialNumber: 'B1', name: 'kb', pythonPath: '/python', packageDir: '/cache', imported: ['json'] };
  // `preparation` comes last, so that a case can spoil a field of an otherwise fitting record.
  const prepared = [{ ...place, package: { ...listed.package, verified: true }, ...preparation }];
  const { issues, setting } = plan({ services }, { prepared, readySecrets: ['BOX_KB_TOKEN'] });
  const entry = {
    command: '/python',
    args: ['-B', '-m', 'box_kb'],
    env: { BOX_KB_TOKEN: `\${BOX_KB_TOKEN}`, PYTHONPATH: '/cache' },
  };
  // The entry names the variable and never holds its value. With a fault, no entry may be written
  // at all.
  expect([issues[0]?.code, setting('mcp_servers.box-kb')]).toEqual([code, code ? undefined : entry]);
});

test.each(['ab"c\\d', 'x"\nPATH="/tmp', '{"key": "-----BEGIN\\n"}\r\n', `\${OPENAI_API_KEY} '#'`, 'ends in \\'])(
  'the secret %j is one line, and is read back the same',
  (secret) => {
    const { env, owners } = planSecrets('MINE=1', [], [{ name: 's', secretEnv: ['A'] }], 'B1', 'r1', { A: secret });
    // Three pieces are MINE's line, the secret's line and the empty rest after the last line
    // break. A raw line break in the secret would make more.
    expect([parseEnv(env), env.split('\n').length]).toEqual([{ MINE: '1', A: secret }, 3]);
    // With no consumer left the secret's line goes, but the line break that MINE gained to make
    // room for it stays.
    expect(planSecrets(env, owners, [], 'B1', 'r1').env).toBe('MINE=1\n');
  },
);

// The open quote would swallow the line written below it, which shows only on reading back; the
// null character is refused before writing.
test.each([
  ['MINE="left open\n', 'secret'],
  ['', 'no\0text'],
])('after %j, the secret %j can’t be written: only its service waits', (env, secret) => {
  const consumers = [
    { name: 'needs', secretEnv: ['A'] },
    { name: 'free', secretEnv: [] },
  ];
  const stage = { env, recorded: [], consumers, deferred: [], serial: 'B1', revision: 'r1', values: { A: secret } };
  // The first try throws, and the second runs without values and with `needs` deferred, so the
  // text stays as it was.
  expect(planSecretStage(stage)).toEqual({
    env,
    owners: [],
    deferred: [{ name: 'needs', code: 'mcp-secret-unwritable' }],
  });
});

test('a deferred service holds its old secret, and those that share it wait with it', () => {
  const needs = { broken: ['A'], shares: ['A', 'B'], next: ['B'], apart: ['C'] };
  const consumers = Object.entries(needs).map(([name, secretEnv]) => ({ name, secretEnv }));
  const { env, owners } = planSecrets('MINE=1', [], consumers, 'B1', 'r1', { A: '1', B: '1', C: '1' });
  const deferred = [{ name: 'broken', code: 'mcp-runtime-missing' }];
  const stage = planSecretStage({
    env,
    recorded: owners,
    consumers,
    deferred,
    serial: 'B1',
    revision: 'r2',
    values: { A: '2', B: '2', C: '2' },
  });
  // `broken` holds A at its old value, so `shares` can't have the new A and waits. It then holds
  // B, which makes `next` wait in the following pass. Nobody waiting uses C, so only C becomes 2.
  expect(stage.env).toBe('MINE=1\nA="1"\nB="1"\nC="2"\n');
  expect(stage.deferred.map(({ name }) => name)).toEqual(['broken', 'shares', 'next']);
});
