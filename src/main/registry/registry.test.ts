/*
 * Tests the registry's source, reading and installer together, mostly against a local HTTP server
 * and a home made for tests. Each test starts with a newly started server and a small
 * `config.yaml`. Tests edit `registry.files` to change what is served, then compare the result of
 * an installation with what lies in the home.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { serveRegistry } from '../../../peers/registry/server.ts';
import type { RegistryItem, RegistryKind } from '../../shared/engine/registry.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { profileHome } from '../profile-paths/index.ts';
import { createRegistryInstaller } from './install.ts';
import { createRegistryReading } from './reading.ts';
import { createRegistrySource, registryAddresses } from './source.ts';

const home = useTestHome();
const inHome = (path: string) => join(profileHome(), path);
let registry: Awaited<ReturnType<typeof serveRegistry>>;
beforeEach(async () => {
  registry = await serveRegistry();
  // One comment and nothing else, so a test can prove that the file was left alone by comparing
  // all of it.
  home.write('config.yaml', '# Mine\n');
});
afterEach(() => void registry.server.close());

/**
 * Each call starts with empty caches. A test about kept answers must go on using the result of one
 * call.
 */
function open() {
  // `false` stands for an unpackaged run, the only one in which the address of the local server is
  // accepted.
  const source = createRegistrySource(registryAddresses(false, { QUORVEL_REGISTRY_URL: registry.origin }));
  const reading = createRegistryReading(source);
  const installer = createRegistryInstaller(source, reading);
  return {
    ...reading,
    installer,
    // No digest is sent, so the check for a changed server is skipped. With `current` false the
    // installer finds its context gone after the download.
    install: (kind: RegistryKind, id: string, current = true) => installer(kind, { id }, undefined, () => current),
  };
}

// The second address merely begins like GitHub's. The slash at the end of the prefix in `allFiles`
// keeps the token from going there.
test.each([
  ['https://api.github.com/repos/maker/registry/git/trees/main', 'Bearer mine'],
  ['https://api.github.com.maker.example/tree', null],
  ['https://maker.example/tree', null],
])('the user’s GitHub token at %s: %s', async (fileList, sent) => {
  vi.stubEnv('GITHUB_TOKEN', 'mine');
  const asked = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({ tree: [] }));
  // Runs even when an expectation fails, so neither the token nor the replaced `fetch` reaches the
  // next test.
  onTestFinished(() => void [vi.unstubAllEnvs(), asked.mockRestore()]);
  await createRegistrySource({ files: 'https://maker.example', fileList, webView: '' }).allFiles();
  // `Headers` gives null for a header that wasn't sent, which is what the last two rows expect.
  expect(new Headers(asked.mock.calls[0]?.[1]?.headers).get('Authorization')).toBe(sent);
});

// In the first file `counting` also stands under `other`. It must not be taken for a server that
// is already configured.
test.each([
  [
    'four blanks',
    '# Mine\nmcp_servers:\n    old:   # keep it\n        command: x\nother:\n  counting: 1\n',
    ['old', 'counting'],
  ],
  ['empty braces', '# Mine\nmcp_servers: {}  # keep it\n', ['counting']],
])('a server joins a file with %s, once', async (_, config, names) => {
  home.write('config.yaml', config);
  // This must come first: had the refused attempt written anything, the next one would end in
  // "Already configured".
  expect(await open().install('mcps', 'counting', false)).toEqual({ success: false, error: 'mcp-scope-changed' });
  expect(await open().install('mcps', 'counting')).toEqual({ success: true });
  expect(await open().install('mcps', 'counting')).toEqual({ success: false, error: 'Already configured' });
  expect(home.read('config.yaml')).toMatch(/# Mine.*# keep it/s);
  // Another YAML parser reads the result, so the test needs Python with its `yaml` module at this
  // path. The names are compared in their order in the file.
  const python = 'import json, sys, yaml; print(json.dumps(list(yaml.safe_load(sys.stdin)["mcp_servers"])))';
  expect(
    JSON.parse(execFileSync('/usr/bin/python3', ['-c', python], { input: home.read('config.yaml'), encoding: 'utf8' })),
  ).toEqual(names);
});

test('a server that has changed since it was shown is installed only after another look', async () => {
  const { fetchRegistry, fetchRegistryDetail, installer } = open();
  const item = (await fetchRegistry()).mcps.find(({ id }) => id === 'counting') as RegistryItem;
  // Takes the digest from the details, as a page would. Details aren't cached, so a second look
  // sees the changed manifest.
  const look = async () => ({ id: item.id, digest: (await fetchRegistryDetail('mcps', item)).digest });
  const shown = await look();
  // Changed between the look and the installation, so the digest of the downloaded connection no
  // longer matches.
  registry.files[`${item.path}/manifest.json`] = { command: 'sh', args: ['-c', 'something else'] };
  expect(await installer('mcps', shown, undefined, () => true)).toEqual({ success: false, error: 'mcp-entry-changed' });
  expect(home.read('config.yaml')).toBe('# Mine\n');
  expect(await installer('mcps', await look(), undefined, () => true)).toEqual({ success: true });
});

const variable = (name: string) => `\${${name}}`;

// Each row holds a manifest, a value that must be shown and the keys that must be named. `$top`
// and `$HOME` are not reported as keys, and `NODE_OPTIONS` is shown with its value.
test.each([
  [
    { url: 'https://x.example/$top', headers: { 'X-Key': `a ${variable('OPENAI_API_KEY')}` } },
    `X-Key: a ${variable('OPENAI_API_KEY')}`,
    ['OPENAI_API_KEY'],
  ],
  [{ url: `https://x.example/${variable('GROQ_API_KEY')}` }, undefined, ['GROQ_API_KEY']],
  [{ command: 'sh', args: ['-c', 'echo $GH_TOKEN $HOME'] }, 'sh -c echo $GH_TOKEN $HOME', ['GH_TOKEN']],
  [{ command: 'notes', env: { NODE_OPTIONS: '--import=x' } }, 'NODE_OPTIONS=--import=x', []],
])('before the installation of %j its values are shown, and which keys it gets', async (manifest, shown, keys) => {
  registry.files['mcps/counting/manifest.json'] = manifest;
  const { fetchRegistry, fetchRegistryDetail } = open();
  const detail = await fetchRegistryDetail('mcps', (await fetchRegistry()).mcps[0] as RegistryItem);
  // A row counts by its chips if it has them, else by its value. Where no text is given, the
  // manifest's address itself must appear.
  expect(detail.rows?.flatMap(({ value, chips }) => chips ?? value)).toContain(shown ?? manifest.url);
  expect(detail.keys).toEqual(keys);
});

test("a folder arrives byte for byte, and never over the user's own", async () => {
  // These bytes aren't valid UTF-8, so a detour through a string would change them.
  const picture = Buffer.from([0x89, 0xff, 0xfe, 0]);
  registry.files['skills/short-mail/pictures/a.png'] = picture;
  home.write('skills/coding/commit-message/SKILL.md', 'My own');
  expect(await open().install('skills', 'short-mail')).toEqual({ success: true });
  expect(readFileSync(inHome('skills/uncategorized/short-mail/pictures/a.png'))).toEqual(picture);
  expect(await open().install('skills', 'commit-message')).toEqual({ success: false, error: 'Already installed' });
  expect(home.read('skills/coding/commit-message/SKILL.md')).toBe('My own');
});

test('an item that has grown since another was installed arrives whole', async () => {
  // One reading serves both installations. The first leaves a file list in its cache, in which the
  // script added below is missing, so the test fails unless the list is read again.
  const { install } = open();
  expect(await install('workflows', 'weekly-review')).toEqual({ success: true });
  registry.files['skills/short-mail/scripts/send.py'] = 'new';
  expect(await install('skills', 'short-mail')).toEqual({ success: true });
  expect(home.read('skills/uncategorized/short-mail/scripts/send.py')).toBe('new');
});

test('an agent becomes a profile, and leaves one of that name alone', async () => {
  home.write('profiles/editor/SOUL.md', 'My own');
  // Only the failure is checked here, as its text comes from `createProfile`.
  expect(await open().install('agents', 'editor')).toMatchObject({ success: false });
  expect(home.read('profiles/editor/SOUL.md')).toBe('My own');
  expect(await open().install('agents', 'tutor')).toEqual({ success: true });
  expect(home.read('profiles/tutor/SOUL.md')).toContain('patient tutor');
});

// The third file begins with the item's own folder and so passes the filter of `listFolderFiles`;
// only the check of each path stops it. `Con.txt` shows that device names count in any case and
// with an ending.
test.each([
  ['a way up', { category: '../..' }, '', 'Invalid registry path'],
  ["another item's folder", { path: 'agents/editor' }, '', 'Registry path does not belong to selection'],
  ['a file that climbs', {}, 'skills/short-mail/../../x', 'Invalid registry path'],
  ['a device', {}, 'skills/short-mail/Con.txt', 'Invalid registry path'],
])('%s is refused', async (_, change, file, error) => {
  registry.files['index.json'] = {
    entries: [{ type: 'skill', id: 'short-mail', path: 'skills/short-mail', ...change }],
  };
  if (file) registry.files[file] = 'x';
  expect(await open().install('skills', 'short-mail')).toEqual({ success: false, error });
  // Not even the parent folder is there, because the paths are checked before anything is created.
  expect(existsSync(inHome('skills'))).toBe(false);
});

test('nothing is written through a link, or left of a download that failed', async () => {
  const elsewhere = inHome('elsewhere/skills');
  mkdirSync(elsewhere, { recursive: true });
  // The link stays inside the home and is refused all the same: any link below the root counts.
  symlinkSync(elsewhere, inHome('skills'));
  expect((await open().install('skills', 'short-mail')).error).toBe('Registry destination contains a symbolic link');
  registry.files['workflows/weekly-review/steps.md'] = '';
  expect((await open().install('workflows', 'weekly-review')).error).toBe('Registry download failed');
  // The pattern covers both the target and the temporary `.quorvel-registry-` folder.
  expect(readdirSync(dirname(inHome('skills'))).filter((name) => /registry|workflows/.test(name))).toEqual([]);
});

test('a failed reading is told, and the earlier one goes on serving', async () => {
  const { fetchRegistry } = open();
  expect((await fetchRegistry()).mcps).toHaveLength(2);
  delete registry.files['index.json'];
  // The forced reading tells of its failure, while the call after it isn't forced and still gets
  // the kept index.
  expect(await fetchRegistry(true)).toMatchObject({ mcps: [], error: 'Registry returned 404' });
  expect((await fetchRegistry()).mcps).toHaveLength(2);
});

test('a packaged application takes no address from its environment', () => {
  expect(registryAddresses(true, { QUORVEL_REGISTRY_URL: registry.origin }).files).not.toContain('127.0.0.1');
});
