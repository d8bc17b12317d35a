import { readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { seal } from '../../platform/secrets/seal.ts';
import { OWNER_FILE, SESSION_FILE_NAME } from '../roots/index.ts';
import { ANN, BOB, createMachine } from '../sign-in/machine.fixture.ts';
import type { LegacyHelper } from './index.ts';

const MAC: LegacyHelper = {
  platform: 'darwin',
  executable: process.execPath,
  words: [join(import.meta.dirname, 'helper.fixture.ts')],
  timeoutMs: 60_000,
};

/** Ann signed in with an earlier build, whose key only the helper still gets. */
async function afterAnUpgrade() {
  const machine = await createMachine();
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'http://127.0.0.1:9/v1');
  await (await machine.launch()).signIn(ANN);
  const { accounts, shows } = await machine.launch();
  const root = machine.rootNamed(shows);
  return {
    ...machine,
    root,
    shows,
    session: join(root, SESSION_FILE_NAME),
    token: accounts.loadSession(),
    accountId: accounts.loadSessionAccountId(),
    start: (legacyHelper = MAC) => machine.launch({ keyByte: 1, legacyHelper }),
  };
}
type Upgraded = Awaited<ReturnType<typeof afterAnUpgrade>>;

test('a login that only the helper can open is proved and sealed anew, and the next start opens its root', async () => {
  const { start, shows, token } = await afterAnUpgrade();
  const next = await start();
  expect([next.shows, next.accounts.loadSession()]).toEqual([shows, token]);
});

test('off macOS the user is asked at once', async () => {
  const { start } = await afterAnUpgrade();
  expect((await start({ ...MAC, platform: 'linux' })).shows).toBe('recovery');
});

const sealFor = (token: unknown, keyByte = 0) => seal(new Uint8Array(32).fill(keyByte), JSON.stringify({ token }));

async function holdBobsLogin({ session }: Upgraded) {
  const accounts = await import('../accounts/index.ts');
  const bob = await accounts.verifyCode(BOB, '123456');
  writeFileSync(session, sealFor(bob.data?.sessionToken));
}

test.each<[string, (machine: Upgraded) => unknown, string]>([
  ['the helper lacks the key too', ({ session, token }) => writeFileSync(session, sealFor(token, 2)), 'helper-failed'],
  ['the service doesn’t know the token', ({ session }) => writeFileSync(session, sealFor('old')), 'token-unverified'],
  ['it is another account’s', holdBobsLogin, 'owner-mismatch'],
  [
    'it is another account’s, in an organisation’s root',
    async (machine) => {
      const { writeOrgOwnerIfAbsent } = await import('../roots/index.ts');
      renameSync(join(machine.root, OWNER_FILE), join(machine.root, 'former-owner'));
      writeOrgOwnerIfAbsent(machine.root, machine.accountId ?? '', '5');
      await holdBobsLogin(machine);
    },
    'owner-mismatch',
  ],
  [
    'the file is a link',
    ({ session }) => {
      renameSync(session, `${session}.real`);
      symlinkSync(`${session}.real`, session);
    },
    'snapshot-unavailable',
  ],
])('the file stays as it is when %s', async (_, prepare, reason) => {
  const machine = await afterAnUpgrade();
  await prepare(machine);
  const before = readFileSync(machine.session);
  expect((await machine.start()).shows).toBe('recovery');
  expect(console.warn).toHaveBeenCalledWith(expect.any(String), `legacy-${reason}`);
  expect(readFileSync(machine.session)).toEqual(before);
});

test('a pointer that is rewritten while the helper runs ends the attempt', async () => {
  const { start, pointer } = await afterAnUpgrade();
  const meddle = `import { appendFileSync } from 'node:fs'; appendFileSync(${JSON.stringify(pointer)}, ' ');`;
  const words = ['--import', `data:text/javascript,${encodeURIComponent(meddle)}`, ...MAC.words];
  expect((await start({ ...MAC, words })).shows).toBe('recovery');
  expect(console.warn).toHaveBeenCalledWith(expect.any(String), 'legacy-migration-superseded');
});
