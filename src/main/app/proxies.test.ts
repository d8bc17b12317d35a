/*
 * Starts each kind of program that goes to the network and checks which proxy it finds in its
 * environment. Shell scripts stand in for `python`, `git`, `curl` and `vault`: they append their
 * command line and proxy variables to one file and fail. The test then looks in that file for a
 * line with each entry's word, once for each of the three places a proxy can come from.
 */
import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { runOstrelDoctor } from '../diagnostics/reports.ts';
import { createProviderSignIn } from '../engine-commands/provider-sign-in.ts';
import { findDesktopProxiesWith, loadCommandSecrets, runEngineCommand } from '../engine-files/index.ts';
import { runInstall } from '../install/installer/run-install.ts';
import { runMcpCommand } from '../mcp/command.ts';
import { runnersIn } from '../messaging/runner.ts';
import { setupKavrin } from '../office/setup.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { localRoad } from '../schedules/local.ts';
import { createSpeechPreparation } from '../voice/local/preparation.ts';

// The rest of the module stays real; the lease always holds and the edition is the online one,
// whatever the test folder contains.
vi.mock(import('../roots/index.ts'), async (real) => ({
  ...(await real()),
  captureRootLease: () => () => true,
  getArtifactCapabilities: () => ({ distribution: 'online' }) as never,
}));

const home = useTestHome();
const TOOLS = 'ostrel-agent/venv/bin';
const RELEASE = { ref: 'v1', mirrors: ['http://mirror.invalid'], installerSha256: { 'install.sh': 'a'.repeat(64) } };
const install = {
  resources: '',
  administrator: undefined as never,
  setBackendSelfCheck() {},
  observeInstallerDiagnostics() {},
};

/** What each starts, by a word of its command line. */
const STARTS: [started: string, start: () => unknown][] = [
  ['auth add qwen-oauth', () => createProviderSignIn().runOstrelAuthLogin('qwen-oauth', () => {})],
  ['doctor', runOstrelDoctor],
  ['update', () => runEngineCommand(['update'], { timeoutMs: 9000 })],
  ['cron', () => localRoad().run('a')],
  ['mcp list', () => runMcpCommand('default', ['list'], 9000)],
  ['weixin_qr_runner', () => runnersIn('')('weixin-qr', [], undefined, () => {}).closed],
  ['vault', () => loadCommandSecrets('default')],
  ['git clone', () => setupKavrin('repository', () => {})],
  [
    'curl',
    () => runInstall({ ...install, resources: home.path() }, { onProgress() {}, lease: () => true, updateOnly: true }),
  ],
  [
    '--platform linux-x64',
    () => createSpeechPreparation({ platformKey: 'linux-x64', isOnline: () => true }).prepareLocalSpeech(),
  ],
];

test.runIf(process.platform === 'linux').each([
  ["the profile's own", 'http://own.example:1'],
  ["the desktop's", 'http://desktop.example:2'],
  ["the one of the profile's `.env`", 'http://env.example:3'],
])('each program that goes to the network gets %s proxy', async (source, proxy) => {
  // Overrides both spellings of each variable, so the proxy settings of the machine that runs the
  // tests can't decide the result.
  for (const name of ['http_proxy', 'https_proxy', 'all_proxy', 'no_proxy'])
    for (const spelling of [name, name.toUpperCase()]) vi.stubEnv(spelling, '');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const route = 'PROXY desktop.example:2';
  // The desktop's proxy is there in all three cases, so the first and the third also show that the
  // profile's own settings go before it.
  findDesktopProxiesWith(async () => ({ http: route, https: route, except: [] }));
  const own = source === "the profile's own" ? `network: {http_proxy: "${proxy}"}\n` : '';
  // Names `vault` as the command for secrets, which is what `loadCommandSecrets` has to start.
  home.write('config.yaml', `${own}secrets: {command: [vault]}\n`);
  home.write('.env', source.includes('.env') ? `HTTPS_PROXY=${proxy}\n` : '');
  home.write('engine-release.json', JSON.stringify(RELEASE));
  for (const path of [
    'ostrel-agent/ostrel',
    'ostrel-agent/ostrel_cli/main.py',
    'ostrel-agent/scripts/prepare-online-sensevoice.py',
  ])
    home.write(path, '');
  for (const name of ['python', 'git', 'curl', 'vault']) {
    // Records the lower-case and the upper-case variable, since programs differ in which one they
    // read. The exit code 1 ends each command before real work could follow.
    home.write(
      `${TOOLS}/${name}`,
      `#!/bin/sh\necho "${name} $* $https_proxy $HTTPS_PROXY" >> ${home.path('seen')}\nexit 1\n`,
    );
    // Without the executable bit the system would refuse to run the script, and no line would
    // appear.
    chmodSync(home.path(TOOLS, name), 0o755);
  }
  // The file doesn't exist until the first script has run; until then there are simply no lines.
  const seen = () => (existsSync(home.path('seen')) ? readFileSync(home.path('seen'), 'utf8') : '').split('\n');
  for (const [started, start] of STARTS) {
    // `Promise.try` turns an error thrown at once into a rejection, so both kinds of failure are
    // swallowed. What counts is the line the script has left, not how the command ended.
    await Promise.try(start).catch(() => {}); // Nothing that fails at once can succeed.
    await expect
      .poll(() => seen().find((line) => line.includes(started)), { message: started })
      .toMatch(`${proxy} ${proxy}`);
  }
});
