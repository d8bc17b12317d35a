/*
 * Checks which root a machine opens after files in its roots were damaged or swapped, or after an
 * account id was once kept in rounded form. Every launch() stands for a new run of the app, and a
 * successful sign-in answers with relaunching, so its root is read from the launch that follows.
 * The tests therefore go in rounds of launch, sign in, launch, look at shows and log out.
 * withBothSignedUp and afterAnUpdate set up the two starting points.
 */
import { copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { createEngineStore } from '../history/engine-store.fixture.ts';
import { OWNER_FILE, readOwner, SESSION_FILE_NAME } from '../roots/index.ts';
import { ANN, BOB, createMachine, LONG_ID, ROUNDED_ID, readIdsExactly } from './machine.fixture.ts';

/** Ann's root is the first, "home"; Bob's is "a1002". */
const ROOTS = { [ANN]: 'home', [BOB]: 'a1002' };

async function withBothSignedUp(signedIn: string) {
  const machine = await createMachine();
  const logins: Record<string, Buffer> = {};
  // Ann signs up before Bob whatever signedIn says, since ROOTS relies on that order: "home" goes
  // to the first account.
  for (const phone of [ANN, BOB]) {
    await (await machine.launch()).signIn(phone);
    const inside = await machine.launch();
    // The login is read while its owner is still signed in, so that a test can later plant it in
    // the other's root.
    logins[phone] = readFileSync(join(machine.rootNamed(inside.shows), SESSION_FILE_NAME));
    await inside.api.authLogout();
  }
  // Both are logged out by now, so this sign-in decides whose root is in use when the damage is
  // done.
  await (await machine.launch()).signIn(signedIn);
  const other = signedIn === ANN ? BOB : ANN;
  const file = (root = '', name = OWNER_FILE) => join(machine.rootNamed(root), name);
  // othersLogin holds the bytes saved above; the other entries are paths.
  const files = {
    login: file(ROOTS[signedIn], SESSION_FILE_NAME),
    owner: file(ROOTS[signedIn]),
    pointer: machine.pointer,
    othersOwner: file(ROOTS[other]),
    othersLogin: logins[other] as Buffer,
    guestOwner: file('guest'),
  };
  return { ...machine, files, other };
}

type Files = Awaited<ReturnType<typeof withBothSignedUp>>['files'];

function exchange(one: string, other: string): void {
  const bytes = readFileSync(one);
  // This overwrites the first file, so its bytes had to be read beforehand.
  copyFileSync(other, one);
  writeFileSync(other, bytes);
}

describe.each([
  ['the first root', ANN],
  ['a later root', BOB],
])('in %s', (_, phone) => {
  // Only an unreadable login leads to recovery; a login that is missing or doesn't fit the owner
  // file leads to the guest.
  test.each<[string, (files: Files) => void, string]>([
    ['the login is damaged', ({ login }) => writeFileSync(login, 'x'.repeat(80)), 'recovery'],
    ['the login is gone', ({ login }) => rmSync(login), 'guest'],
    ['the login is somebody else’s', ({ login, othersLogin }) => writeFileSync(login, othersLogin), 'guest'],
    ['the owner file is empty', ({ owner }) => writeFileSync(owner, ''), 'guest'],
    ['owner file and login are gone', ({ owner, login }) => [owner, login].map((file) => rmSync(file)), 'guest'],
    ['two accounts’ owner files are exchanged', ({ owner, othersOwner }) => exchange(owner, othersOwner), 'guest'],
    ['the owner file is exchanged with the guest’s', ({ owner, guestOwner }) => exchange(owner, guestOwner), 'guest'],
  ])('%s: nobody gets in, and a new code leads each to their own root', async (_, damage, shows) => {
    const { launch, files, other } = await withBothSignedUp(phone);
    damage(files);
    expect((await launch()).shows).toBe(shows);
    // The other account goes first, while the damaged root has not been claimed again, so a
    // sign-in that took the wrong root would show here.
    for (const next of [other, phone]) {
      expect(await (await launch()).signIn(next)).toEqual({ ok: true, relaunching: true });
      const inside = await launch();
      expect(inside.shows).toBe(ROOTS[next]);
      await inside.api.authLogout();
    }
  });
});

describe('an id that no number holds, under which an earlier version has kept a root', () => {
  /** Bob comes first, so that Ann's root lies beside the first one. */
  async function afterAnUpdate(first: string[]) {
    const machine = await createMachine();
    const { records } = machine.cloud;
    for (const phone of first) {
      // Ann's account is entered under the rounded id before she signs in, so her root is claimed
      // with that id.
      if (phone === ANN) records.accounts.push({ accountId: ROUNDED_ID, phone, installs: [] });
      const { signIn } = await machine.launch();
      await signIn(phone);
      // Ann stays signed in, so she has to come last in the list.
      if (phone !== ANN) await (await machine.launch()).api.authLogout();
    }
    const inside = await machine.launch();
    // From here on the status reports LONG_ID, while the owner file on disk still says ROUNDED_ID.
    readIdsExactly(records);
    const ownerOf = (root: string) => readOwner(machine.rootNamed(root));
    return { ...machine, root: inside.shows, ownerOf };
  }

  test('an engine’s update that comes at once hides nobody’s account', async () => {
    const { launch, root, ownerOf } = await afterAnUpdate([ANN]);
    const { api } = await launch();
    const { markBackendUpdateInFlight } = await import('../engine-state/index.ts');
    // With the update marked before the status is asked for, the account shows its exact id but
    // the owner file keeps the rounded one. Without the mark, as in the next test, the file takes
    // on the exact id.
    markBackendUpdateInFlight(true);
    expect(await api.authStatus()).toMatchObject({ loggedIn: true, account: { accountId: LONG_ID } });
    expect(ownerOf(root)).toMatchObject({ accountId: ROUNDED_ID });
  });

  test.each([
    ['the first root', [ANN]],
    ['a later root', [BOB, ANN]],
  ])('%s stays theirs, signed in and after another sign-in', async (_, first) => {
    const { launch, root, ownerOf } = await afterAnUpdate(first);
    const { api } = await launch();
    expect(await api.authStatus()).toMatchObject({ loggedIn: true, account: { accountId: LONG_ID } });
    expect(ownerOf(root)).toMatchObject({ accountId: LONG_ID });
    expect((await launch()).shows).toBe(root);
    await (await launch()).api.authLogout();
    await (await launch()).signIn(ANN);
    expect((await launch()).shows).toBe(root);
  });

  test.each([false, true])('also past a new root that hid it, unless something was said there: %s', async (isUsed) => {
    const { launch, root, rootNamed } = await afterAnUpdate([BOB, ANN]);
    await (await launch()).api.authLogout();
    const hiding = `a${LONG_ID}`;
    const store = createEngineStore(rootNamed(hiding));
    // A stored session is what makes the new root count as used, and then it wins over the older
    // root.
    if (isUsed) store.session('talk');
    store.close();
    const owner = { v: 1, kind: 'account', accountId: LONG_ID, claimedAt: '', claimedBy: 'created' };
    writeFileSync(join(rootNamed(hiding), OWNER_FILE), JSON.stringify(owner));
    // The second round shows that the choice made at the first sign-in holds at the next one.
    for (let time = 0; time < 2; time++) {
      await (await launch()).signIn(ANN);
      const inside = await launch();
      expect(inside.shows).toBe(isUsed ? hiding : root);
      await inside.api.authLogout();
    }
  });

  test('a sign-in leads there, but not that of somebody else with the same number', async () => {
    const { launch, root, ownerOf, cloud } = await afterAnUpdate([BOB, ANN]);
    await (await launch()).api.authLogout();
    const phone = '13700000003';
    // This id lies above 2^53, where a number can't hold every integer. Near 2^55 numbers are 8
    // apart, so 36028797018963971 turns into 36028797018963968, and a rounded id alone can't tell
    // such neighbours apart.
    cloud.records.accounts.push({ accountId: '36028797018963971', phone, installs: [] });
    const rootOf: string[] = [];
    // The stranger signs in once while Ann's root still bears the rounded id and once after she
    // has claimed it back, and must get the same root of their own both times.
    for (const next of [phone, ANN, phone]) {
      await (await launch()).signIn(next);
      const inside = await launch();
      rootOf.push(inside.shows);
      await inside.api.authLogout();
    }
    expect(rootOf).toEqual(['a36028797018963971', root, 'a36028797018963971']);
    expect(ownerOf(root)).toMatchObject({ accountId: LONG_ID });
  });
});

test('while an owner file can’t be read, only a restart is allowed', async () => {
  const { launch, files } = await withBothSignedUp(BOB);
  rmSync(files.owner);
  // A directory in place of the file makes reading fail in another way than a missing file would,
  // so it can't pass for a root without an owner.
  mkdirSync(files.owner);
  const { shows, api, signIn } = await launch();
  expect(shows).toBe('recovery');
  expect(await signIn(BOB)).toMatchObject({ error: 'session-recovery-required' });
  expect(await api.authRecoveryGuest()).toMatchObject({ error: 'session-recovery-required' });
  expect(await api.authRecoveryRestart()).toEqual({ ok: true, relaunching: true });
});

test('no new root hides a damaged one while the service can’t say whose that is', async () => {
  const { launch, files, cloud } = await withBothSignedUp(ANN);
  rmSync(files.login);
  // With the login gone and the owner file empty, nothing in these two files tells whose root
  // "home" is.
  writeFileSync(files.owner, '');
  cloud.trials.add({ request: 'GET /auth/me', line: 'cut' });
  const guest = await launch();
  expect(await guest.signIn(ANN)).toEqual({ ok: false, error: 'network' });
  // The answer isn't checked here; the next launch shows that this attempt got through and led to
  // the old root, not to a new one.
  await guest.signIn(ANN);
  expect((await launch()).shows).toBe('home');
});
