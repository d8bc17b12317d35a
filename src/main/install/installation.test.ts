import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serveMirrors } from '../../../scripts/engine-mirrors.ts';
import { buildEnginePayload } from '../../../scripts/engine-payload.ts';
import type { InstallProgress } from '../../bridge/channels/install.ts';
import type { Caller } from '../../platform/types.ts';
import { createSelfCheckRecord, createUpdateFlag } from '../engine-state/index.ts';
import { locateArtifact } from '../roots/index.ts';
import { installExitFailure } from './failure-texts.ts';
import { createHandlers } from './handlers.ts';
import type { EngineServers } from './replacement.ts';
import { runInstall } from './run-install.ts';

let folder: string;
let resources: string;
/** A check of the last test may still run, and must find nothing to do. */
let generation = 0;
const engine = (...path: string[]) => join(folder, 'home/ostrel-agent', ...path);

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'installation-'));
  resources = join(folder, 'resources');
  writeFileSync(join(folder, 'package.json'), '{"quorvelDistribution":{"schemaVersion":1,"distribution":"offline"}}');
  await buildEnginePayload(resources);
  for (const file of ['check-core-deps.py', 'core-dependency-gate.json'])
    writeFileSync(join(resources, file), readFileSync(join(import.meta.dirname, '../../../resources', file)));
  locateArtifact({ application: folder, resources });
  vi.stubEnv('OSTREL_HOME', join(folder, 'home'));
  vi.stubEnv('QUORVEL_INSTALL_HOME', '');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  generation += 1;
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

const started: EngineServers['startAfterReplacement'] = async () => ({
  supported: true,
  running: true,
  connection: { baseUrl: '', wsUrl: '', token: '', mode: 'local', pid: 1 },
});

function application(startAfterReplacement = started) {
  const mine = generation;
  const served = createHandlers(
    {
      resources,
      userData: folder,
      rootUnavailable: () => generation !== mine,
      getMainWindow: () => null,
      askPassword: async () => null,
      servers: { stopAll: async () => ({ clean: true }), startAfterReplacement },
    },
    { updateFlag: createUpdateFlag(), record: createSelfCheckRecord() },
  );
  const handlers = { ...served.everywhere, ...served.local };
  const heard: InstallProgress[] = [];
  const page = { gone: false, send: (_: string, progress: InstallProgress) => heard.push(progress) };
  return { handlers, heard, install: () => handlers['start-install'].fromPage(page as unknown as Caller) };
}

function attempts() {
  const all = join(folder, 'home/logs/backend-installs');
  return readdirSync(all).map((name) => join(all, name, 'attempt.jsonl'));
}

test('an empty home gets an engine that is whole, in seven steps', async () => {
  const { handlers, heard, install } = application();
  expect(await handlers['check-install']()).toMatchObject({ installed: false, programIncomplete: false });
  const [first, second] = await Promise.all([install(), install()]);
  expect(first).toEqual({ success: true });
  expect(second).toEqual({ success: false, error: 'backend-update-in-progress' });
  expect([...new Set(heard.map(({ step }) => step))]).toEqual([1, 2, 3, 4, 5, 6, 7]);
  expect(readFileSync(engine('.quorvel-ref'), 'utf8')).toBe('v0.9.7-r2\n');
  expect(await handlers['verify-install']()).toBe(true);
  expect(handlers['backend-self-check']()).toMatchObject({ state: 'complete', issues: [] });
  expect(await handlers['check-install']()).toMatchObject({ installed: true, verified: true });
  expect(await handlers['run-quorvel-doctor']()).toContain('Ostrel 0.9.7');

  rmSync(engine('ostrel_cli/routes_chat.py'));
  appendFileSync(engine('ostrel_cli/access.py'), '\nfrom .config import gone_in_this_version\n');
  expect(await handlers['verify-install'](true)).toBe(false);
  const issues = [
    { category: 'mixed_tree', module: 'ostrel_cli.access' },
    { category: 'mixed_tree', module: 'ostrel_cli.web_server' },
  ];
  expect(handlers['backend-self-check']()).toMatchObject({ state: 'complete', issues });
});

test('a failed installation leaves the old engine, and the next one succeeds', async () => {
  const { install } = application();
  await install();
  writeFileSync(engine('mine'), '');
  const payload = join(resources, 'offline-payload/files/tui_gateway/server.py');
  const sound = readFileSync(payload);
  writeFileSync(payload, sound.subarray(0, -1));
  expect(await install()).toEqual({ success: false, error: installExitFailure('offline', 1) });
  expect(existsSync(engine('mine'))).toBe(true);
  writeFileSync(payload, sound);
  expect(await install()).toEqual({ success: true });
  expect(existsSync(engine('mine'))).toBe(false);
});

test('an engine that does not start gets no stamp', async () => {
  const { install } = application(async () => ({ supported: true, running: false, error: 'exit 3 in /home/ann' }));
  const error = '本地引擎启动失败：exit 3 in [local path redacted]。请查看诊断和日志。';
  expect(await install()).toEqual({ success: false, error });
  expect(existsSync(engine('.quorvel-ref'))).toBe(false);
});

test('what the installer prints is told and recorded without its secrets', async () => {
  const printed = 'printf "TOKEN=hush"; sleep 0.05; printf "hush\\nfine\\n"; seq 20000; kill -9 $$';
  writeFileSync(join(resources, 'install.sh'), printed);
  const { heard, install } = application();
  expect(await install()).toMatchObject({ success: false });
  const log = heard.at(-1)?.log;
  expect(log).toMatch(/\[installer output redacted\]\nfine\n1\n2\n.*\n20000\n$/s);
  expect(heard.length, 'a record for every line would choke the window').toBeLessThan(1000);
  const [record] = attempts();
  expect(statSync(`${record}`).mode & 0o777).toBe(0o600);
  expect(readFileSync(`${record}`, 'utf8')).not.toContain('hush');
  expect(readFileSync(`${record}`, 'utf8')).toContain('"cause":"installer-failed"');
});

test('the online distribution gets its engine from the second mirror when the first is broken', async () => {
  rmSync(resources, { recursive: true });
  writeFileSync(join(folder, 'package.json'), '{"quorvelDistribution":{"schemaVersion":1,"distribution":"online"}}');
  const mirrors = await serveMirrors(resources);
  const parts = {
    resources,
    administrator: {
      precacheSudoCredentials: async () => ({ cancelled: false, ok: true, stop: () => {} }),
      setupAskpass: () => Promise.reject(new Error('no bridge')),
    },
    setBackendSelfCheck: () => {},
    observeInstallerDiagnostics: () => {},
  };
  let log = '';
  const onProgress = (progress: InstallProgress) => {
    log = progress.log;
  };
  await runInstall(parts, { onProgress, lease: () => true });
  expect(log).toMatch(/access granted\n\n\[askpass\] .* password bridge: no bridge\n(?:.*\n)+== 7\/7/);
  expect(existsSync(engine('ostrel'))).toBe(true);
  mirrors.close();
});
