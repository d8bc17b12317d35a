/*
 * Connects temporary data roots to a running test box, disconnects them again and compares the
 * files with what the user had before. Most tests start from `connected`, which syncs the given
 * profiles with box B1 and returns the root's helpers together with a snapshot from before the
 * first sync. What a test changes after that stands for what happens on the device while the box
 * is connected.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pythonService, sharedSkill } from '../../../../peers/box/record.ts';
import { readSharedBox } from '../../box-manifest/index.ts';
import { editYamlNode } from '../../shared-files/index.ts';
import { dataRoot, runningBox } from '../office.fixture.ts';

async function connected(files: Record<string, string>) {
  const secrets = { revision: 'r1', values: { BOX_KB_TOKEN: 'secret' } };
  const box = await runningBox('B1', { services: [pythonService('kb')], secrets, skills: [sharedSkill('minutes')] });
  const home = dataRoot(files);
  const before = home.files();
  // A profile with "apart" in its path exists on disk but is never synced, so the box leaves no
  // binding for it.
  for (const file of Object.keys(files).filter((name) => name.endsWith('config.yaml') && !name.includes('apart'))) {
    expect((await home.sync({ address: box.address, profileDir: join(home.root, file, '..') })).status).toBe(
      'committed',
    );
  }
  return { ...home, before };
}

/**
 * Has the user's own entry and comments in each place where the box adds something, so a rewrite
 * that loses spacing, order or a remark shows up.
 */
const USED = `# Mine.
custom_providers:
  # First.
  - name: home   # here
    model: m
mcp_servers:
  mine: {command: x}   # stays
skills:
  external_dirs:
    - /my/skills # own

# The end.
`;

test.each([
  ['none of the places', '# Mine.\nmodel:\n  default: m  # yes\n\n# The end.\n'],
  ['entries of their own in each', USED],
  ['Windows line ends', USED.replaceAll('\n', '\r\n')],
  ['empty brackets', 'custom_providers: []  # none\nmcp_servers: {}\nskills:\n  external_dirs: []\n'],
  [
    'keys without a value',
    'custom_providers:\nmcp_servers:  # none yet\n#  example: {}\nskills:\nagent: {max_turns: 9}\n',
  ],
  ['no end to the last line', 'agent:\n  max_turns: 9'],
  ['only a comment', '# Nothing yet.\n'],
])("the user's files with %s stand as before", async (_, config) => {
  const { root, session, read, before, files } = await connected({ 'config.yaml': config });
  expect(await session().disconnect('B1')).toBe('committed');
  expect([read('config.yaml'), read('.env')]).toEqual([config, before['.env']]);
  expect(readSharedBox(root)).toBeUndefined();
  const left = Object.keys(files()).filter((path) => !path.startsWith('managed-mcp'));
  // No skill folder, stage or journal may remain. The manifest stays, though it names no box any
  // more.
  expect(left).toEqual(['.env', 'config.yaml', 'intranet-managed.json']);
});

test('files that the user keeps elsewhere are cleaned there, though two profiles share them', async () => {
  const box = await runningBox('B1', {
    services: [pythonService('kb')],
    secrets: { revision: 'r1', values: { BOX_KB_TOKEN: 'secret' } },
  });
  const { root, session, sync, read } = dataRoot({
    'dotfiles/env': 'QUORVEL_INSTALL_ID=device-1\n',
    'dotfiles/config': USED,
  });
  mkdirSync(join(root, 'profiles/work'), { recursive: true });
  // The fixture's own `.env` has to go, or the link of that name could not be made.
  rmSync(join(root, '.env'));
  for (const folder of [root, join(root, 'profiles/work')])
    symlinkSync(join(root, 'dotfiles/env'), join(folder, '.env'));
  symlinkSync(join(root, 'dotfiles/config'), join(root, 'config.yaml'));
  for (const profileDir of [root, join(root, 'profiles/work')]) await sync({ address: box.address, profileDir });
  // Shows that the secret did reach the linked file; otherwise the comparison after the disconnect
  // would prove nothing.
  expect(read('dotfiles/env')).toContain('BOX_KB_TOKEN');
  expect(await session().disconnect('B1')).toBe('committed');
  expect([read('dotfiles/config'), read('dotfiles/env')]).toEqual([USED, 'QUORVEL_INSTALL_ID=device-1\n']);
  // Writing to the link's own path by a rename would have put a plain file in its place.
  expect(lstatSync(join(root, '.env')).isSymbolicLink()).toBe(true);
});

test('a skill whose files somebody took away is no obstacle', async () => {
  const { root, session, files } = await connected({ 'config.yaml': '' });
  // prepareDisconnect hashes the folder as it finds it, so the missing file is part of the
  // expected state and no mismatch.
  rmSync(join(root, 'managed-skills/minutes/SKILL.md'));
  expect(await session().disconnect('B1')).toBe('committed');
  expect(Object.keys(files()).filter((path) => path.startsWith('managed-skills'))).toEqual([]);
});

test.skipIf(process.platform === 'win32')(
  'a skill into which a container has written as administrator is no obstacle',
  async () => {
    const { root, session } = await connected({ 'config.yaml': '' });
    const output = join(root, 'managed-skills/minutes/output');
    writeFileSync(output, '');
    // With mode 0 not even the file's owner can read it, so hashing the tree has to cope with
    // that.
    chmodSync(output, 0);
    // Root ignores file modes, so under root the test hands the tree to another user, gives this
    // one file back to root and drops its own rights. The recursive chown must come first, or it
    // would take the file along, and both need the rights that seteuid gives up.
    if (process.getuid?.() === 0) {
      execFileSync('chown', ['-R', '65534', root]);
      execFileSync('chown', ['0', output]);
      process.seteuid?.(65534);
      onTestFinished(() => process.seteuid?.(0));
    }
    expect(await session().disconnect('B1')).toBe('committed');
  },
);

test("all profiles go at once, a deleted one is no obstacle, and the box's model is no default any more", async () => {
  const config = 'model:\n  context_length: 9\n';
  const { root, session, read, write } = await connected({
    'config.yaml': config,
    'profiles/work/config.yaml': config,
    'profiles/gone/config.yaml': config,
    'profiles/not a profile/notes': '',
  });
  // Makes the box's model the default, as a user might. `context_length` is the user's own and has
  // to survive, while provider and default must go with the box.
  write(
    'config.yaml',
    editYamlNode(read('config.yaml'), ['model'], {
      context_length: 9,
      provider: 'custom:quorvel-box-chat',
      default: 'practice',
    }),
  );
  // The manifest still has a binding for this profile, which gatherBindings drops because the
  // folder is gone.
  rmSync(join(root, 'profiles/gone'), { recursive: true });
  const retireDisconnectedProfiles = vi.fn(() => true);
  // B2 is not the connected box, so this is refused and the disconnect of B1 below still finds
  // everything in place.
  expect(await session().disconnect('B2')).toBe('runtime-not-clean');
  expect(await session({ retireDisconnectedProfiles }).disconnect('B1')).toBe('committed');
  // Neither the deleted profile nor the folder whose name is no profile key is listed.
  expect(retireDisconnectedProfiles).toHaveBeenCalledWith(['default', 'work']);
  expect(['config.yaml', 'profiles/work/config.yaml', 'profiles/work/.env'].map(read)).toEqual([config, config, '']);
});

test.each([
  ['no value of its own', '', true],
  ['a value of its own', 'BOX_KB_TOKEN=own\n', false],
  ['a value that may come from elsewhere', 'BOX_KB_TOKEN=$OTHER\n', true],
])('a secret that another profile names, with %s', async (_, env, stays) => {
  // The root's `.env` holds the token, and the profile apart refers to it. Without a line of its
  // own it may depend on the root's value, so that stays; `own` settles the matter and the root's
  // line goes; `$OTHER` proves nothing, so the line stays again.
  const { session, read } = await connected({
    'config.yaml': '',
    'profiles/apart/config.yaml': `mcp_servers: {mine: {env: {T: "\${env:BOX_KB_TOKEN}"}}}\n`,
    'profiles/apart/.env': env,
  });
  expect(await session().disconnect('B1')).toBe('committed');
  expect(read('.env').includes('BOX_KB_TOKEN')).toBe(stays);
});

test.each([
  ['half a list', 'mcp_servers: [\n'],
  ['another encoding', Buffer.from([0x23, 0x20, 0xce, 0xd2, 0x0a])],
])('a profile that the box has never touched is no obstacle with %s', async (_, config) => {
  const { root, session, read } = await connected({ 'config.yaml': '', 'profiles/apart/config.yaml': '' });
  // Written only after the sync, so no box has a binding here. gatherBindings leaves out such a
  // profile when its config can't be opened, and its text is then not searched for references to
  // the token.
  writeFileSync(join(root, 'profiles/apart/config.yaml'), config);
  expect(await session().disconnect('B1')).toBe('committed');
  expect(read('.env')).not.toContain('BOX_KB_TOKEN');
  // Compares raw bytes, since decoding them as text could hide a difference.
  expect(readFileSync(join(root, 'profiles/apart/config.yaml'))).toEqual(Buffer.from(config));
});

// The first file is one that the disconnect rewrites; the second it only reads, so its change is
// noticed through the references alone.
test.each(['config.yaml', 'profiles/apart/config.yaml'])(
  'a change of %s while the engines stop undoes it all',
  async (file) => {
    const { root, session, files } = await connected({ 'config.yaml': '', 'profiles/apart/config.yaml': '' });
    const before = files();
    // appendFileSync returns undefined, so this makes the change and also reports that all engines
    // ended cleanly.
    const retireRuntimes = () => appendFileSync(join(root, file), '# Meanwhile.\n') === undefined;
    expect(await session({ retireRuntimes }).disconnect('B1')).toBe('failed');
    // Everything is back, folders and manifest included, and the line added meanwhile is kept
    // rather than overwritten by a backup.
    expect(files()).toEqual({ ...before, [file]: `${before[file]}# Meanwhile.\n` });
  },
);
