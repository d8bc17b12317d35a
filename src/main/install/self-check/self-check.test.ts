import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { coreDependencyGate, decodeCoreReport } from './checker.ts';
import { treeFindings } from './index.ts';
import { createProbe, probeProcessIssue } from './probe.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'self-check-'));
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

test('only the checker that the build vouches for is run', async () => {
  const [shipped, installed] = [join(home, 'resources'), join(home, 'ostrel-agent/scripts')];
  for (const folder of [shipped, installed]) mkdirSync(folder, { recursive: true });
  const write = (folder: string, text: string) => writeFileSync(join(folder, 'check-core-deps.py'), text);
  const sha256 = createHash('sha256').update('genuine').digest('hex');
  writeFileSync(join(shipped, 'core-dependency-gate.json'), JSON.stringify({ schemaVersion: 1, sha256 }));
  const gate = () => coreDependencyGate([join(home, 'nowhere'), shipped]);

  write(shipped, 'genuine');
  expect(await gate()).toBe(join(shipped, 'check-core-deps.py'));
  write(installed, 'older');
  expect(await gate()).toBe(join(shipped, 'check-core-deps.py'));
  write(installed, 'genuine');
  expect(await gate()).toBe(join(installed, 'check-core-deps.py'));
  write(shipped, 'changed');
  expect(await gate()).toBeUndefined();
});

const missing = { category: 'missing_module', module: 'yaml' };
const unreadable = { category: 'probe_report_failure' };
test.each([
  ['all is well', { ok: true, errors: [] }, { passed: true, complete: true, issues: [] }],
  ['a warning', { ok: true, errors: [], warnings: [missing] }, { passed: true, complete: true, issues: [missing] }],
  [
    'a missing module',
    { ok: false, errors: [missing] },
    { passed: false, complete: true, issues: [missing], missing: 'missing_module' },
  ],
  [
    'another environment',
    { ok: false, errors: [missing], prefix: '/usr' },
    { passed: false, complete: false, issues: [missing] },
  ],
  [
    'another environment that says nothing',
    { ok: true, errors: [], prefix: '/usr' },
    { passed: false, complete: false, issues: [unreadable] },
  ],
  [
    'out of time',
    { ok: false, errors: [{ category: 'deadline_exceeded' }] },
    { passed: false, complete: false, issues: [{ category: 'deadline_exceeded' }] },
  ],
  ['another schema', { schemaVersion: 2, ok: true }, { passed: false, complete: false, issues: [unreadable] }],
])('a report: %s', async (_, report, expected) => {
  const own = { prefix: join(home, 'ostrel-agent/venv'), projectFile: join(home, 'ostrel-agent/pyproject.toml') };
  expect(await decodeCoreReport(JSON.stringify({ schemaVersion: 1, ...own, ...report }))).toEqual(expected);
});

test.each([
  ['', undefined, [], true],
  [
    "ostrel_cli.a: cannot import name 'x'\nostrel_cli.b.c: cannot import name 'y'",
    'exit',
    ['mixed_tree', 'mixed_tree'],
    true,
  ],
  ["Traceback\nModuleNotFoundError: No module named 'yaml'", 'exit', ['import_failure'], true],
  ['Fatal Python error', 'exit', ['probe_process_failure'], false],
  ['', 'timeout', ['probe_timeout'], false],
] as const)('the tree probe says %j and ends by %s', (stderr, failure, categories, complete) => {
  const found = treeFindings({ stdout: '', stderr, code: failure ? 3 : 0, ...(failure && { failure }) });
  expect([found.issues.map(({ category }) => category), found.complete]).toEqual([categories, complete]);
});

test('a probe that overruns its time is left to finish, and no other starts meanwhile', async () => {
  const probe = createProbe();
  const run = (script: string, ms: number) =>
    probe.runBackendProbe('core', process.execPath, ['-e', script], {}, performance.now() + ms);
  expect(await run('setTimeout(() => {}, 400)', 100)).toMatchObject({ failure: 'timeout', code: null });
  expect(await run('', 1000)).toMatchObject({ failure: 'process' });
  expect(await probe.waitForBackendProbeClose()).toBe(true);
  expect(await run('console.log("x".repeat(2e6))', 5000)).toMatchObject({ failure: 'process', stdout: '' });
  expect(await run('process.exit(4)', 5000)).toMatchObject({ failure: 'exit', code: 4 });
  const absent = await probe.runBackendProbe('core', '/nowhere', [], {}, performance.now() + 1000);
  expect(probeProcessIssue(absent)).toEqual({ category: 'probe_spawn_failure', errno: 'ENOENT' });
});
