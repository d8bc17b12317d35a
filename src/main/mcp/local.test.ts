import { chmodSync } from 'node:fs';
import { expect, test } from 'vitest';
import { emptyBinding } from '../box-manifest/manifest.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { withArguments } from './command-line.ts';
import { localMcpServers } from './local.ts';
import { parseCatalogOutput } from './output.ts';

const home = useTestHome();

test("a box's server is read-only, a name is taken once, and a name with a dot is one name", async () => {
  home.write('config.yaml', 'mcp_servers:\n  box-kb: {command: kb}\n');
  const binding = {
    ...emptyBinding(),
    activeBoxSerial: 'B1',
    mcpServers: [{ key: 'box-kb', name: 'kb', boxSerialNumber: 'B1' }],
  };
  home.write('intranet-managed.json', JSON.stringify(binding));
  // One handle serves the whole test, although the file changes under it: `list` and the ownership
  // check read from disk again on each call.
  const servers = localMcpServers('default');
  // The entry does exist, so this refusal comes from the manifest, which is consulted before the
  // config is edited.
  await expect(servers.remove('box-kb')).rejects.toThrow('mcp-read-only');
  await expect(servers.add({ name: 'box-kb', type: 'stdio', command: 'x' })).rejects.toThrow('mcp-exists');
  await expect(servers.setEnabled('gone', true)).rejects.toThrow('mcp-not-found');
  // Were the name joined into a dotted path, `a.b` would become a key `b` under `a`, and the
  // listing below would show a server `a`.
  await servers.add({ name: 'a.b', type: 'stdio', command: 'x' });
  await servers.setEnabled('a.b', false);
  expect(await servers.list()).toMatchObject([
    { name: 'box-kb', boxReadOnly: true },
    { name: 'a.b', enabled: false },
  ]);
});

// A backslash before a blank joins words in `--at=My\ docs`, but ends a folder in `C:\one\
// D:\two`, where two arguments must come out.
test.each([
  ['npx -y @scope/server-filesystem /tmp', 'npx', '-y', '@scope/server-filesystem', '/tmp'],
  [`uvx serve "My files" 'a "b"' --at=My\\ docs`, 'uvx', 'serve', 'My files', 'a "b"', '--at=My docs'],
  ['npx serve C:\\one\\ D:\\two', 'npx', 'serve', 'C:\\one\\', 'D:\\two'],
  ['C:\\Program Files\\nodejs\\npx.cmd', 'C:\\Program Files\\nodejs\\npx.cmd'],
  ['C:\\Program Files\\nodejs\\npx.cmd -y serve', 'C:\\Program Files\\nodejs\\npx.cmd', '-y', 'serve'],
  ['"C:\\Program Files\\serve.exe" all', 'C:\\Program Files\\serve.exe', 'all'],
  ['/opt/My tools/serve all', '/opt/My tools/serve', 'all'],
  ['/opt/My tools/serve', '/opt/My tools/serve'],
  ['/gone/My tools/serve', '/gone/My tools/serve'],
])('the line %s names a program and its arguments', (line, command, ...args) => {
  // Just one path counts as a file, so the Windows rows and the `/gone` row must come out right
  // without help from the disk.
  const isFile = (path: string) => path === '/opt/My tools/serve';
  const input = { name: 'a', type: 'stdio', command: line, args: [] as string[] } as const;
  expect(withArguments(input, isFile)).toEqual({ ...input, command, args });
  // Arguments given apart from the line follow those found in it.
  expect(withArguments({ ...input, args: ['last'] }, isFile).args).toEqual([...args, 'last']);
});

test('a row shows no key that stands among the arguments', async () => {
  // Four shapes: a password inside an address, a plain flag, a header whose scheme stays readable,
  // and a flag with its value after `=`.
  const args = ['postgres://ann:hunter2@db/x', '--header', 'Authorization: Bearer hunter2', '--token=hunter2'];
  home.write('config.yaml', `mcp_servers:\n  db: ${JSON.stringify({ command: 'serve', args })}\n`);
  const [row] = await localMcpServers('default').list();
  expect(row?.detail).toBe('serve postgres://ann:***@db/x --header Authorization: Bearer *** --token=***');
});

test.skipIf(process.platform !== 'linux')('a test that passed is not held by a helper of the server', async () => {
  const python = 'ostrel-agent/venv/bin/python';
  // The helper gets its own session through `setsid` and keeps writing to the inherited stderr, so
  // waiting for that stream to close would never end. The short sleep lets it start before the
  // tool row is printed and the main script exits.
  home.write(
    python,
    '#!/bin/sh\nsetsid sh -c "while printf . >&2; do sleep 1; done" &\nsleep 0.3; echo "count  Counts"\n',
  );
  chmodSync(home.path(python), 0o700);
  expect(await localMcpServers('default').test('a')).toEqual({ tools: [{ name: 'count', description: 'Counts' }] });
});

test('a broken file does not look like one without servers', async () => {
  home.write('config.yaml', 'mcp_servers: [\n');
  await expect(localMcpServers('default').list()).rejects.toThrow('config.yaml');
});

test("the catalog's rows are found between its headings", () => {
  // `c is a sentence` has single blanks and is therefore one column; the `Install:` line has three
  // columns and must be dropped by its name.
  const output =
    'Name  Status  Description\n----  ---  ---\na  installed  One  two\nb  not installed  Two\nc is a sentence\nInstall:  ostrel  mcp';
  expect(parseCatalogOutput(output)).toMatchObject([
    { name: 'a', description: 'One two', installed: true },
    { name: 'b', installed: false, needsInstall: true },
  ]);
});
