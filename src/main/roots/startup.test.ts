/*
 * The tests drive start-up against real files in a temporary home, with the platform and the
 * environment passed in. `launch` stands for one start of the application: `openStartupRoot`
 * writes its choice into the given environment, so handing that object to another `launch` plays a
 * relaunch that inherits it. `signIn` leaves the files that a signed-in account has, and tests
 * then remove or damage single files to see which root is chosen. Later tests call the owner,
 * pointer, link and engine-home functions directly.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ensureRoot, linkSharedProgram } from './create-root.ts';
import { defaultOstrelHome } from './engine-home.ts';
import { accountRootFor, guestRootFor } from './identity.ts';
import { killedAtStep } from './killed-at-step.fixture.ts';
import { OWNER_FILE, readOwner, writeOrgOwnerIfAbsent, writeOwnerIfAbsent } from './owner-file.ts';
import { readPointer, writePointer } from './pointer-file.ts';
import { createRootContext } from './root-context.ts';
import { nextRootAfter, openStartupRoot, SESSION_FILE_NAME } from './startup.ts';

let home: string;
let userData: string;
let installRoot: string;
let pointerFile: string;
// All folders lie under one `home`, so a single recursive removal ends each test. A launch without
// `OSTREL_HOME` is expected to fall back to `.quorvel` in it.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'quorvel-roots-'));
  userData = join(home, 'user');
  installRoot = join(home, '.quorvel');
  pointerFile = join(userData, 'quorvel-active-root.json');
  mkdirSync(userData);
  mkdirSync(installRoot);
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

/**
 * The context is new each time, so two launches share nothing but the disk and an `env` passed on.
 * `next` reads the pointer and the login when it is called, not when the launch happened.
 */
function launch(env: NodeJS.ProcessEnv = {}) {
  const context = createRootContext();
  openStartupRoot(context, userData, { platform: 'linux', home, env });
  const state = context.getRootState();
  return { state, env, next: () => state && nextRootAfter(state) };
}

/**
 * The owner file, the login and the pointer must agree. With another owner than the pointer names,
 * the pointer would be dropped; without the session file, the launch would open the guest root.
 */
function signIn(accountId: string): string {
  const root = accountRootFor(installRoot, accountId);
  ensureRoot(root, { kind: 'account', accountId, claimedBy: 'session' }, installRoot);
  writeFileSync(join(root, SESSION_FILE_NAME), 'sealed');
  writePointer(pointerFile, { v: 1, kind: 'account', accountId, root, legacyRoot: installRoot });
  return root;
}

test('each launch opens the root of whoever is signed in, with the shared engine in it', () => {
  mkdirSync(join(installRoot, 'ostrel-agent'));
  const root = signIn('7');
  const first = launch();
  // The boot marker is empty, not undefined, because this launch was given no home. That
  // difference tells the relaunch not to take the account root in `OSTREL_HOME` for the install
  // root.
  expect(first.env).toEqual({ QUORVEL_BOOT_OSTREL_HOME: '', QUORVEL_INSTALL_HOME: installRoot, OSTREL_HOME: root });
  expect(readlinkSync(join(root, 'ostrel-agent'))).toBe(join(installRoot, 'ostrel-agent'));

  // The owner file and the pointer stay. The account root is therefore still the candidate, and it
  // is the absent login that turns the decision to the guest.
  rmSync(join(root, SESSION_FILE_NAME));
  const relaunched = launch(first.env);
  expect(relaunched.state?.decision).toMatchObject({ kind: 'guest', reason: 'owner-logged-out' });
  expect(relaunched.env.OSTREL_HOME).toBe(guestRootFor(installRoot));
  expect(readOwner(guestRootFor(installRoot))).toMatchObject({ kind: 'guest' });
  // The pointer still names the account's root, which is nobody's to open until somebody signs in to it.
  expect(relaunched.next()).toMatchObject({ kind: 'guest' });
  // The state of the relaunch is unchanged; `next` answers differently because the login is on the
  // disk again.
  signIn('7');
  expect(relaunched.next()).toMatchObject({ kind: 'account', root });
});

// The folder has a login but no owner file, so it is opened as unowned and its adoption is left
// pending. In the relaunch the boot marker is set, so the guest path in `OSTREL_HOME` has no say
// in the install root.
test('a home from outside stays the install root through every relaunch', () => {
  const given = join(home, 'engine');
  mkdirSync(given);
  writeFileSync(join(given, SESSION_FILE_NAME), 'from before there were data roots');
  const { env, state } = launch({ OSTREL_HOME: given });
  expect(env).toMatchObject({ QUORVEL_BOOT_OSTREL_HOME: given, QUORVEL_INSTALL_HOME: given, OSTREL_HOME: given });
  expect(state?.upgradeAdoptionPending).toBe(true);
  expect(launch({ ...env, OSTREL_HOME: join(home, 'quorvel-accounts', 'guest') }).env.OSTREL_HOME).toBe(given);
});

test('a pointer that leads to nobody is removed; one that can’t be read holds the start-up back', () => {
  // With the account's folder gone there is no owner to match the pointer, so the install root
  // becomes the candidate and the pointer is dropped.
  rmSync(signIn('7'), { recursive: true });
  expect(launch().state?.decision).toMatchObject({ root: installRoot, reason: 'unowned' });
  expect(existsSync(pointerFile)).toBe(false);

  // A directory in the file's place makes reading fail in a way that differs from a missing
  // pointer. The launch above has already removed the file, so the name is free.
  mkdirSync(pointerFile);
  // Switching data roots off doesn't hide the failure: `decideRoot` looks at an unreadable pointer
  // before it looks at `disabled`.
  expect(launch({ QUORVEL_DATA_ROOTS: 'off' }).state).toMatchObject({
    decision: { root: installRoot, reason: 'identity-unknown' },
    recoveryReason: 'identity-io-unknown',
    startupDeferred: true,
  });
});

test('a foreign owner file in the guest’s folder is set aside, and keeps nobody out', () => {
  // The damaged owner file of the install root is what sends this launch to the guest root, where
  // it meets the account's file.
  writeFileSync(join(installRoot, OWNER_FILE), 'damaged');
  mkdirSync(guestRootFor(installRoot), { recursive: true });
  writeOwnerIfAbsent(guestRootFor(installRoot), { kind: 'account', accountId: '7', claimedBy: 'session' });
  launch({});
  expect(readOwner(guestRootFor(installRoot))).toMatchObject({ kind: 'guest' });
  expect(readdirSync(guestRootFor(installRoot)).filter((name) => name.includes('.damaged-'))).toHaveLength(1);
});

// The install root has an owner but no login, so each launch chooses the guest and has to finish
// whatever the killed attempt left behind. The loop kills one step later each time, until
// `ensureRoot` gets through unharmed.
test('a launch killed anywhere while it makes the guest root lets the next one in', () => {
  mkdirSync(join(installRoot, 'ostrel-agent'));
  writeOwnerIfAbsent(installRoot, { kind: 'account', accountId: '7', claimedBy: 'session' });
  const guest = guestRootFor(installRoot);
  let step = 0;
  while (killedAtStep(step, 'create-root.ts', 'ensureRoot', guest, { kind: 'guest' }, installRoot)) {
    expect(launch().state?.decision).toMatchObject({ root: guest, kind: 'guest', ensureGuest: true });
    expect(readOwner(guest)).toMatchObject({ kind: 'guest' });
    expect(existsSync(join(guest, 'ostrel-agent'))).toBe(true);
    // Both folders go, so that the next kill starts from nothing. Without `force`, the removal
    // also fails if the launch hasn't made `models` in the install root.
    rmSync(guest, { recursive: true });
    rmSync(join(installRoot, 'models'), { recursive: true });
    step += 1;
  }
  // Guards against a loop that ends early and proves nothing: at least five kills must have
  // happened.
  expect(step).toBeGreaterThan(4);
});

test('an owner file is never replaced', () => {
  const bytes: Uint8Array[] = [];
  const onCreated = (written: Uint8Array) => bytes.push(written);
  const first = writeOrgOwnerIfAbsent(installRoot, '7', '3', { onCreated });
  // The second call brings another time, yet gets the first record back, and `onCreated` stays
  // silent: `bytes` holds one entry, equal to the file.
  expect(writeOrgOwnerIfAbsent(installRoot, '7', '3', { onCreated, now: () => 'later' })).toEqual(first);
  expect(bytes).toEqual([readFileSync(join(installRoot, OWNER_FILE))]);
  expect(() => writeOrgOwnerIfAbsent(installRoot, '7', '4')).toThrow('owner-mismatch');
  // Asking for a guest where an organisation is recorded doesn't throw; it returns the existing
  // owner. A caller must look at the answer to know whose root it is.
  expect(writeOwnerIfAbsent(installRoot, { kind: 'guest' })).toEqual(first);
  // JSON that breaks off in the middle still counts as an owner file, so it is refused and not
  // overwritten.
  writeFileSync(join(installRoot, OWNER_FILE), '{"v":1,"kind":"account","accountId":"');
  expect(() => writeOwnerIfAbsent(installRoot, { kind: 'guest' })).toThrow('owner-corrupt');
});

// Each row holds a title, the stored JSON and what is read from it. The number 42 becomes the text
// '42' and a `pendingBind` other than true is left out, while a padded account id or a blank root
// discards the whole record. Start-up treats that null as having no pointer, unlike a file that
// can't be read.
test.each<[string, object, object | null]>([
  [
    'a numeric account id',
    { v: 1, kind: 'account', root: '/r', accountId: 42, pendingBind: 'yes' },
    { v: 1, kind: 'account', root: '/r', accountId: '42' },
  ],
  [
    'a pending organisation',
    { v: 2, kind: 'org', root: '/r', accountId: '7', orgId: '3', pendingBind: true },
    { v: 2, kind: 'org', root: '/r', accountId: '7', orgId: '3', pendingBind: true },
  ],
  ['an organisation with a loose account id', { v: 2, kind: 'org', root: '/r', accountId: ' 7', orgId: '3' }, null],
  ['a blank root', { v: 1, kind: 'guest', root: ' ' }, null],
])('a pointer with %s', (_, stored, expected) => {
  writeFileSync(pointerFile, JSON.stringify(stored));
  expect(readPointer(pointerFile)).toEqual(expected);
});

test('what a root already has is never replaced by a link', () => {
  const root = join(home, 'root');
  mkdirSync(root);
  for (const name of ['git', 'bin', 'node']) mkdirSync(join(installRoot, name));
  mkdirSync(join(root, 'bin'));
  // A link to nowhere counts as present too. A check that follows links would report `git` as
  // missing.
  symlinkSync(join(home, 'gone'), join(root, 'git'));
  expect(linkSharedProgram(root, installRoot)).toEqual(['node', 'models']);
  expect(lstatSync(join(root, 'bin')).isDirectory()).toBe(true);
  expect(readlinkSync(join(root, 'git'))).toBe(join(home, 'gone'));
});

test('on Windows an engine that already lives in the home folder is found there', () => {
  // The platform is passed in, so this runs on any system. The choice moves twice: to the home
  // folder once a `config.yaml` is there, and back to the local folder once that one holds
  // `ostrel-agent`.
  const machine = { platform: 'win32' as const, home, env: { LOCALAPPDATA: join(home, 'local') } };
  expect(defaultOstrelHome(machine)).toBe(join(home, 'local', 'quorvel'));
  writeFileSync(join(installRoot, 'config.yaml'), '');
  expect(defaultOstrelHome(machine)).toBe(installRoot);
  mkdirSync(join(home, 'local', 'quorvel', 'ostrel-agent'), { recursive: true });
  expect(defaultOstrelHome(machine)).toBe(join(home, 'local', 'quorvel'));
});
