/*
 * Runs sign-in, sign-out, status, deletion and the ending of a login against real files and a
 * local identity service. Most tests launch a machine, prepare a fault or a state, call the page's
 * methods, and then launch again to see which root the next start opens. A fault is added to
 * cloud.trials right before the request that it is meant for, and is used up by one request unless
 * it is marked `always`. Modules of the application are imported after a launch, so that a test
 * talks to the copies which that launch uses.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { OWNER_FILE, readOwner, SESSION_FILE_NAME } from '../roots/index.ts';
import { decideLoginRoot, type LoginRootInput } from './login-root.ts';
import { ANN, BOB, createMachine } from './machine.fixture.ts';
import type { SignInParts } from './parts.ts';

/**
 * It names no account, but it is an owner: currentOwner isn't null, so a remote engine blocks the
 * login where an unowned root would let it stay.
 */
const guestOwner = { v: 1, kind: 'guest', claimedAt: '' } as const;
/**
 * Its account is the '7' that signs in below, so decideLoginRoot answers 'stay' before it looks at
 * the remote engine.
 */
const orgOwner = { v: 2, kind: 'org', accountId: '7', orgId: '1', claimedAt: '' } as const;

// A row names what differs from an unowned, unknown root. Several rows also set a condition that
// is checked later, to show which one wins: a root with its login has priorLoginOnRoot too, which
// alone would mean a switch, yet 'session' is decided first.
test.each<[string, Partial<LoginRootInput>, object]>([
  ['its organisation’s root', { currentOwner: orgOwner, remoteMode: true }, { action: 'stay' }],
  ['an unowned root, remote engine', { remoteMode: true }, { action: 'stay' }],
  ['the guest’s root, remote engine', { currentOwner: guestOwner, remoteMode: true }, { action: 'blocked' }],
  ['a root with a damaged owner', { currentOwner: 'corrupt', installBound: true }, { target: 'new' }],
  ['an unowned root beside its own', { existingAccountRoot: 'own', installBound: true }, { target: 'own' }],
  ['a root with its login', { verifiedPreviousAccountId: '7', priorLoginOnRoot: true }, { claimedBy: 'session' }],
  ['a root bound to it', { installBound: true, priorLoginOnRoot: true }, { claimedBy: 'install-binding' }],
  ['a root that somebody has used', { priorLoginOnRoot: true }, { target: 'new' }],
  ['a fresh root', {}, { claimedBy: 'first-login' }],
])('a login in %s', (_, given, decision) => {
  // Left as it is, this falls through all the checks to the last line of decideLoginRoot, which
  // claims the root as 'first-login'.
  const nothing = {
    existingAccountRoot: null,
    installBound: null,
    verifiedPreviousAccountId: null,
    currentOwner: null,
  };
  const input = { accountId: '7', newAccountRoot: 'new', remoteMode: false, priorLoginOnRoot: false, ...nothing };
  // A row gives just the part that matters, such as the target without the action, so the match is
  // a partial one.
  expect(decideLoginRoot({ ...input, ...given })).toMatchObject(decision);
});

/** Ann has the first root, and has signed out. */
async function asGuest() {
  const machine = await createMachine();
  const first = await machine.launch();
  await first.signIn(ANN);
  // The sign-out changes which root the next start opens. `first` goes on running on the home
  // root, so the guest needs a launch of its own.
  await first.api.authLogout();
  return { ...machine, guest: await machine.launch() };
}

test('the first sign-in claims the root, binds it, leaves a ticket and ends the gate; a second one waits', async () => {
  const { launch, rootNamed, cloud } = await createMachine();
  const { api, signIn, accounts } = await launch();
  expect(await api.loginGateStatus()).toMatchObject({ show: true });
  // Both calls start in the same tick and pass the chat check side by side. Ann's reaches
  // withAuthMutation first, and Bob's is refused there instead of being queued.
  expect(await Promise.all([signIn(ANN), signIn(BOB)])).toEqual([
    { ok: true, switching: false },
    { ok: false, error: 'switch-busy' },
  ]);
  expect(readOwner(rootNamed('home'))).toMatchObject({ accountId: '1001', claimedBy: 'first-login' });
  // This binding is what later proves whose the root is when its owner file can't tell:
  // provenByInstall looks for the root's id in this list.
  expect(cloud.records.accounts[0]?.installs).toEqual(['of-home']);
  expect(await api.loginGateStatus()).toMatchObject({ show: false });

  const ticket = accounts.readIdentityPick(rootNamed('home'), '1001') ?? '';
  const complete = (given: string) => accounts.completeIdentityPick(rootNamed('home'), '1001', given);
  // A ticket works once. A wrong one is refused without using up the right one, which is then
  // accepted and refused when it comes again.
  expect(['wrong', ticket, ticket].map(complete)).toEqual([false, true, false]);
});

test('a claim that fails at its last step leaves nothing', async () => {
  const { launch, rootNamed, pointer } = await createMachine();
  // A folder in the place of the ticket file makes its writing fail. Owner, session and pointer
  // must then be taken back.
  mkdirSync(join(rootNamed('home'), '.quorvel-identity-pick.json'));
  const { signIn, accounts } = await launch();
  expect(await signIn(ANN)).toEqual({ ok: false, error: 'session-persist-failed' });
  expect([OWNER_FILE, SESSION_FILE_NAME].filter((name) => existsSync(join(rootNamed('home'), name)))).toEqual([]);
  // The pointer and the login in memory count as much as the files: either one left behind would
  // speak for a sign-in that has failed.
  expect([existsSync(pointer), accounts.loadSession()]).toEqual([false, undefined]);
});

test('a switch that is refused or fails changes no file, and can be tried again', async () => {
  const { guest, rootNamed, pointer, launch, cloud } = await asGuest();
  const before = readFileSync(pointer, 'utf8');
  // False means that the engine's processes didn't all stop, so the switch has to end before it
  // touches a root.
  guest.exit.retireRuntimes.mockResolvedValueOnce(false);
  expect(await guest.signIn(BOB)).toEqual({ ok: false, error: 'switch-runtime-not-clean' });
  // The mock reports a busy port through the callback that it is given, and answers with what the
  // callback returns. The port then has to turn up in the reply.
  guest.exit.retireRuntimes.mockImplementationOnce(async (conflict) => conflict?.(8642) ?? false);
  expect(await guest.signIn(BOB)).toEqual({ ok: false, error: 'switch-port-conflict', port: 8642 });

  const marker = join(rootNamed('a1002'), '.quorvel-identity-pick.json');
  mkdirSync(rootNamed('a1002'));
  // This content in the place of the ticket makes the switch fail in the target root, later than
  // the two refusals above. Neither an owner file nor a session may stay beside it.
  writeFileSync(marker, 'x'.repeat(1025));
  expect(await guest.signIn(BOB)).toEqual({ ok: false, error: 'switch-root-failed' });
  expect([OWNER_FILE, SESSION_FILE_NAME].filter((name) => existsSync(join(rootNamed('a1002'), name)))).toEqual([]);
  // Compared as text, since the pointer decides which root the next start opens.
  expect(readFileSync(pointer, 'utf8')).toBe(before);
  expect(guest.exit.relaunch).not.toHaveBeenCalled();

  rmSync(marker);
  expect(await guest.signIn(BOB)).toEqual({ ok: true, relaunching: true });
  // The switch has gone through and the process waits for its restart. Even the owner of an
  // existing root is refused until then.
  expect(await guest.signIn(ANN)).toEqual({ ok: false, error: 'switch-busy' });
  // The pointer remembers that the installation is still to be bound. The first launch meets the
  // 503 and leaves the flag, and the second one binds and clears it.
  const awaitsBinding = () => JSON.parse(readFileSync(pointer, 'utf8')).pendingBind;
  expect(awaitsBinding()).toBe(true);
  cloud.trials.add({ request: 'POST /auth/bindings', status: 503 });
  await launch();
  expect(awaitsBinding()).toBe(true);
  await launch();
  expect(awaitsBinding()).toBe(false);
});

test('an engine that is being replaced hides nobody’s account', async () => {
  const { launch } = await createMachine();
  await (await launch()).signIn(ANN);
  const { api } = await launch();
  // Imported after the second launch, so the mark is set in the copy that this launch's handlers
  // read. An import at the top of the file would set it in another one.
  const { markBackendUpdateInFlight } = await import('../engine-state/index.ts');
  markBackendUpdateInFlight(true);
  expect(await api.authStatus()).toMatchObject({ loggedIn: true, account: { accountId: '1001' } });
});

test('without a keyring nothing is stopped; the recovery’s guest leaves the login where it is', async () => {
  const { launch } = await asGuest();
  // The guest's root opens even so, as it isn't locked. The ways out of recovery are therefore
  // refused below.
  const without = await launch({ keyring: false });
  expect(await without.signIn(ANN)).toEqual({ ok: false, error: 'secure-storage-unavailable' });
  expect(await without.api.authRecoveryGuest()).toEqual({ ok: false, error: 'not-in-recovery' });
  // The storage is asked before anything is stopped: otherwise the engine would go down for a
  // login that can't be saved.
  expect(without.exit.retireRuntimes).not.toHaveBeenCalled();

  await (await launch()).signIn(ANN);
  // Now the open root holds a login that can't be read without the keyring, so the start ends in
  // recovery.
  const locked = await launch({ keyring: false });
  expect(await locked.api.loginGateDismiss()).toEqual({ ok: false, error: 'root-locked' });
  expect(await locked.api.authRecoveryGuest()).toEqual({ ok: true, relaunching: true });
  // The guest's way out leaves the session file where it is, so the login can be read again once
  // the keyring is back.
  expect(existsSync(join(process.env.OSTREL_HOME ?? '', SESSION_FILE_NAME))).toBe(true);
  expect((await launch()).shows).toBe('guest');
});

// The columns are the service's answer, what the status says of it, the root of the next start and
// the noted ending. Just the last two rows end the login: a 401 with a known code, whatever its
// capitals, and an answer that names another account. A bare 401, a 503 or a page of text may come
// from something in between, so the root stays.
test.each([
  ['no network', { line: 'cut' }, { error: 'network' }, 'home', undefined],
  ['a service that fails', { status: 503 }, { error: 'server-error' }, 'home', undefined],
  ['an answer without an account', { body: 'Welcome' }, { error: 'account-identity-unavailable' }, 'home', undefined],
  ['a 401 of some network’s own', { status: 401 }, { error: 'server-error' }, 'home', undefined],
  [
    'a 401 in other words',
    { status: 401, body: { error: 'Unauthorized' } },
    { error: 'server-error' },
    'home',
    undefined,
  ],
  [
    'fields of other types',
    { body: { accountId: '1001', phone: {}, installs: 7 } },
    { loggedIn: true, account: { accountId: '1001', installs: [] } },
    'home',
    undefined,
  ],
  [
    'an expired login',
    { status: 401, body: { error: 'Session_Expired' } },
    { relaunching: true },
    'guest',
    'login-expired',
  ],
  [
    'another account',
    { body: { accountId: 9 } },
    { relaunching: true, error: 'root-identity-mismatch' },
    'guest',
    'login-of-another-account',
  ],
] as const)('the status with %s', async (_, trial, reply, nextStart, ending) => {
  const { launch, cloud } = await createMachine();
  const { api, signIn } = await launch();
  await signIn(ANN);
  // Added after the sign-in, so that it meets the request of the status and not an earlier one.
  cloud.trials.add({ request: 'GET /auth/me', ...trial });
  // The row is spread last, so its own loggedIn replaces the false.
  expect(await api.authStatus()).toEqual({ available: true, loggedIn: false, ...reply });
  const next = await launch();
  expect([next.shows, await next.api.authLoginEnding()]).toEqual([nextStart, ending]);
});

test('a login that ends while the relay’s token is fetched closes its root', async () => {
  const { cloud, launch } = await createMachine();
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'https://relay.example');
  const app = await launch();
  await app.signIn(ANN);
  // From here on the service knows no token, and refuses the next request that carries one.
  cloud.records.sessions = {};
  // No status is asked in this test. The refusal arrives through onLoginRefused, which sets the
  // end going without waiting for it; that is why the relaunch is waited for below.
  await (await import('../cloud/index.ts')).provisionOnStartup('default');
  await vi.waitFor(() => expect(app.exit.relaunch).toHaveBeenCalledOnce());
  expect(app.exit.retireRuntimes).toHaveBeenCalled();
});

// The first row does nothing by itself, because the status asked in the test is what learns of the
// end. In the second row the relay's request has learnt it before.
test.each<[string, () => unknown]>([
  ['as the status tells', async () => {}],
  ['as the relay’s token tells', async () => (await import('../cloud/index.ts')).provisionOnStartup('default')],
])('a login that ends, %s, keeps its root open until no chat is at work', async (_, learn) => {
  const { cloud, launch } = await createMachine();
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'https://relay.example');
  const app = await launch();
  await app.signIn(ANN);
  // One run at work makes isNeeded true, so the loop in endLater keeps looking and ends nothing.
  app.work.activeRunCount.mockReturnValue(1);
  cloud.records.sessions = {};
  await learn();
  expect(await app.api.authStatus()).toEqual({ available: true, loggedIn: false, signInAgain: true });
  // The held login still counts as a session for the gate, which would otherwise cover the chat at
  // work.
  expect(await app.api.loginGateStatus()).toMatchObject({ show: false });
  expect([app.exit.relaunch.mock.calls.length, app.accounts.rootUnavailable()]).toEqual([0, false]);
  app.work.activeRunCount.mockReturnValue(0);
  // endLater looks again after a second, which the default patience of waitFor, one second too,
  // could just miss.
  await vi.waitFor(() => expect(app.exit.relaunch).toHaveBeenCalledOnce(), 5000);
  const next = await launch();
  expect([next.shows, await next.api.authLoginEnding()]).toEqual(['guest', 'login-expired']);
});

test('once the window was used, an ended login waits for ten minutes without any input, and a status ends it no sooner', async () => {
  const { cloud, launch } = await createMachine();
  const { api, exit, signIn, work } = await launch();
  await signIn(ANN);
  // The idle time is measured with os.uptime alone, so the test moves that clock. The sleep
  // between two looks still takes real time.
  const clock = vi.spyOn(os, 'uptime').mockReturnValue(0);
  const minutes = (count: number) => clock.mockReturnValue(count * 60);
  await api.authNoteUse();
  // The last use was at minute 0, an hour ago. The refusal moves it to now, 3600 s, so the ten
  // minutes run from minute 60.
  minutes(60); // whoever comes back finds what they had left
  cloud.records.sessions = {};
  const held = { available: true, loggedIn: false, signInAgain: true };
  expect(await api.authStatus()).toEqual(held);
  // 540 s have passed since the refusal, fewer than 600. This second status must not move the time
  // again, since the login already counts as ended.
  minutes(69);
  expect(await api.authStatus()).toEqual(held);
  // The earlier calls are cleared, so the next one counted is the loop's own look. It finds a run
  // at work and moves the last use to minute 69.
  work.activeRunCount.mockClear().mockReturnValue(1);
  await vi.waitUntil(() => work.activeRunCount.mock.calls.length > 0);
  work.activeRunCount.mockReturnValue(0);
  // Nine minutes after the run was seen, and 18 after the refusal: had the run not moved the time,
  // the login would be ended by now.
  minutes(78); // the answer has ended, and may be unread
  expect([await api.authStatus(), exit.relaunch.mock.calls.length]).toEqual([held, 0]);
  // 80 - 69 makes eleven minutes, past the limit, so the next look of the loop ends the login.
  minutes(80);
  await vi.waitFor(() => expect(exit.relaunch).toHaveBeenCalledOnce(), 5000);
});

test('an ended login that somebody was still at doesn’t open its root again', async () => {
  const { cloud, launch } = await createMachine();
  const { api, signIn, exit } = await launch();
  await signIn(ANN);
  await api.authNoteUse();
  cloud.records.sessions = {};
  // The window was used a moment ago, so the login is held and nothing restarts.
  expect([await api.authStatus(), exit.relaunch.mock.calls.length]).toMatchObject([{ signInAgain: true }, 0]);
  // The application is started anew while the login is still held. The time of the last use was in
  // memory only, so nothing holds the login any longer, but the reason has been kept and is told.
  const next = await launch();
  expect([next.shows, await next.api.authLoginEnding()]).toEqual(['guest', 'login-expired']);
});

test('an ended login takes no later one along, whose sign-in came while the servers were asked for their work', async () => {
  const { cloud, launch } = await createMachine();
  const { api, signIn, accounts, exit, work } = await launch();
  await signIn(ANN);
  // Keeps the servers' answer open until the test gives it, so that the second sign-in falls right
  // into the wait.
  const answer = Promise.withResolvers<boolean>();
  work.isServerAtWork.mockReturnValueOnce(answer.promise);
  cloud.trials.add({ request: 'GET /auth/me', status: 401, body: { error: 'login-required' } });
  const status = api.authStatus();
  // The first sign-in has asked the servers once already, in its chat check. A second call is
  // therefore the one made on behalf of the ended login, which now waits for the open answer.
  await vi.waitUntil(() => work.isServerAtWork.mock.calls.length > 1, { interval: 1 });
  cloud.trials.clear();
  await signIn(ANN);
  const next = accounts.loadSession();
  // Now the wait goes on, with a login that isn't the one it began with. Ending whatever login is
  // there would throw out the new one.
  answer.resolve(false);
  expect(await status).toMatchObject({ loggedIn: false, error: 'auth-superseded' });
  expect([accounts.loadSession(), exit.relaunch.mock.calls]).toEqual([next, []]);
});

test('a code isn’t used up while a chat is at work', async () => {
  const { guest, cloud } = await asGuest();
  guest.work.activeRunCount.mockReturnValue(1);
  // Emptied after the requests of asGuest, so that what is heard from here on comes from the
  // refused sign-in.
  cloud.heard.length = 0;
  expect(await guest.signIn(BOB)).toEqual({ ok: false, error: 'chat-at-work' });
  // The chat check answers before the code is sent. The service has heard nothing, so the same
  // code still works later.
  expect([cloud.heard, guest.exit.retireRuntimes.mock.calls]).toEqual([[], []]);
});

test('accounts whose long numbers differ in the last digit only have a root each', async () => {
  const { launch, cloud, rootNamed } = await createMachine();
  // This is 2^53 + 1, which a double can't hold: as a number it would become 9007199254740992, the
  // id of a neighbour. rawJSON puts the digits into the answer as they stand.
  const accountId = JSON.rawJSON('9007199254740993');
  cloud.trials.add({ request: 'POST /auth/sessions', body: { sessionToken: 'long', accountId } });
  await (await launch()).signIn(ANN);
  expect(readOwner(rootNamed('home'))).toMatchObject({ accountId: '9007199254740993' });
});

type Launched = Awaited<ReturnType<Awaited<ReturnType<typeof createMachine>>['launch']>>;

test.each<[string, (app: Launched) => unknown]>([
  ['signed out', ({ api }) => api.authLogout()],
  [
    'replaced',
    ({ accounts }) => {
      // The same account gets another token. So it isn't enough for the relay's token to fit the
      // account; the login that asked for it must still be there.
      const next = accounts.prepareSessionForAccount('another', '1001');
      expect(next.ok && next.publish()).toBe(true);
    },
  ],
])('a token that the relay issues to a login which was %s meanwhile is neither used nor kept', async (_, change) => {
  const { cloud, launch, rootNamed } = await createMachine();
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'https://relay.example');
  const app = await launch();
  await app.signIn(ANN);
  const { provisionOnStartup, getRelayToken } = await import('../cloud/index.ts');
  // The delay leaves time to change the login between the request and its answer.
  cloud.trials.add({ request: 'POST /tokens', delayMs: 300, body: { token: 'sk-relay-1', attributed: true } });
  const pass = provisionOnStartup('default');
  // Changed any sooner, the request might not be sent at all, and the test would show nothing.
  await vi.waitUntil(() => cloud.heard.includes('POST /tokens'), { interval: 1 });
  await change(app);
  expect(await pass).toMatchObject({ ok: false });
  expect(getRelayToken()).toBeNull();
  // Looked for in memory and on disk, since a token left in the file could come back with the next
  // start.
  expect(existsSync(join(rootNamed('home'), 'desktop-relay-token.bin'))).toBe(false);
});

test.each([
  ['maintenance', { status: 503, body: { error: 'maintenance' } }],
  ['a “no” from somebody else', { status: 401, body: 'Welcome to our hotel' }],
  ['another’s token', { body: { token: 'sk-relay-2', attributed: false } }],
])('neither login nor token is lost to a service that answers with %s', async (_, trial) => {
  const { cloud, launch } = await createMachine();
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'https://relay.example');
  await (await launch()).signIn(ANN);
  const { provisionForStart, getRelayToken } = await import('../cloud/index.ts');
  await provisionForStart('default');
  const token = getRelayToken();
  // `always` keeps the trouble up for repeated requests too, so a second try can't succeed
  // unnoticed.
  cloud.trials.add({ request: 'POST /tokens', ...trial, always: true });
  // The start still counts as provided for, because the token fetched before the trouble goes on
  // serving.
  expect(await provisionForStart('default')).toMatchObject({ ok: true });
  expect([token, (await launch()).shows]).toEqual([getRelayToken(), 'home']);
  // Without this line the comparison above would also hold if both tokens were null.
  expect(token).toMatch(/^sk-relay-/);
});

test('who signs out is out before the service has answered, and the service hears of it', async () => {
  const { launch, cloud } = await createMachine();
  const { api, signIn } = await launch();
  await signIn(ANN);
  cloud.trials.add({ request: 'DELETE /auth/sessions/current', delayMs: 300 });
  // Not awaited: the launch below takes place while the service still holds back its answer. It
  // opens the guest's root, so the login was forgotten here first.
  const left = api.authLogout();
  expect((await launch()).shows).toBe('guest');
  expect(await left).toMatchObject({ ok: true });
  // The late answer doesn't make the sign-out a local matter: the service has dropped its session
  // as well.
  expect(cloud.records.sessions).toEqual({});
});

test('a status that a sign-out overtakes describes nobody', async () => {
  const { launch, cloud } = await createMachine();
  const { api, signIn } = await launch();
  await signIn(ANN);
  // The answer itself is a good one and names the right account. It is worthless only because the
  // login has changed while it was under way.
  cloud.trials.add({ request: 'GET /auth/me', delayMs: 300, body: { accountId: '1001' } });
  cloud.heard.length = 0;
  const status = api.authStatus();
  // The sign-out has to come after the request was sent, or the status would find no login to ask
  // about.
  await vi.waitUntil(() => cloud.heard.length > 0, { interval: 1 });
  await api.authLogout();
  expect(await status).toMatchObject({ loggedIn: false, error: 'auth-superseded' });
});

test('a login from before there were data roots adopts its root, once the service has named its account', async () => {
  const { launch, cloud, rootNamed } = await createMachine();
  cloud.records.accounts.push({ accountId: '42', phone: ANN, installs: [] });
  cloud.records.sessions.old = '42';
  // The missing account id makes it a login of the earlier kind: there is a token, but nothing
  // here says whose it is.
  (await launch()).accounts.saveSessionForAccount('old', undefined);
  const locked = await launch();
  expect(locked.shows).toBe('recovery');
  // The status asks the service for the account and claims the root by this login. The process was
  // started for recovery, so it takes a restart to open the root.
  expect(await locked.api.authStatus()).toMatchObject({ relaunching: true });
  expect(readOwner(rootNamed('home'))).toMatchObject({ accountId: '42', claimedBy: 'session' });

  // With the owner file gone, the next start writes it again and opens the root without recovery,
  // for the account is known by now.
  rmSync(join(rootNamed('home'), OWNER_FILE));
  expect((await launch()).shows).toBe('home');
  expect(readOwner(rootNamed('home'))).toMatchObject({ accountId: '42' });
});

test('a refused deletion names the amount; one that went through is a success, whatever amount it names', async () => {
  const { launch, cloud } = await createMachine();
  const { api, signIn } = await launch();
  await signIn(ANN);
  const request = 'DELETE /auth/account';
  cloud.trials.add({ request, status: 409, body: { error: 'refund-required', refundableYuan: 12.5 } });
  expect(await api.authDeleteAccount()).toEqual({ ok: false, error: 'refund-required', refundableYuan: 12.5 });
  // The trial gives no status, so the answer is a success. An amount in its body must not turn it
  // into a refusal.
  cloud.trials.add({ request, body: { refundableYuan: 0 } });
  expect(await api.authDeleteAccount()).toEqual({ ok: true, deleted: true, relaunching: true });
});

/** Fetches the relay's token for a new login as the application does. */
const onRelay: Partial<SignInParts> = {
  relayActive: () => true,
  async reprovisionAfterLogin() {
    // Imported when it is called, because this object serves several launches and has to reach the
    // modules of the current one.
    const { provisionOnStartup } = await import('../cloud/index.ts');
    return (await provisionOnStartup('default')).ok;
  },
};

test('a login whose installation can’t be bound stays, and gets binding and token later', async () => {
  const { launch, cloud } = await createMachine();
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'https://relay.example');
  // Two failures for the same request, used up one after the other: a cut connection and then a
  // refusal.
  cloud.trials.add({ request: 'POST /auth/bindings', line: 'cut' });
  cloud.trials.add({ request: 'POST /auth/bindings', status: 403, body: { error: 'later' } });
  const { signIn, api } = await launch({ parts: onRelay });
  expect(await signIn(ANN)).toEqual({ ok: true, switching: false });
  // No token is asked for while the installation isn't bound, yet the sign-in has succeeded.
  expect(cloud.heard).not.toContain('POST /tokens');

  const { provisionOnStartup } = await import('../cloud/index.ts');
  // A later pass makes up for both: it binds the installation, as the status shows below, and gets
  // the token.
  expect(await provisionOnStartup('default')).toMatchObject({ ok: true });
  expect(await api.authStatus()).toMatchObject({ loggedIn: true, account: { installs: ['of-home'] } });
});

test('a login that gets no token of its account says so after the restart, until somebody signs in', async () => {
  const { launch, cloud } = await createMachine();
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'https://relay.example');
  cloud.trials.add({ request: 'POST /tokens', body: { token: 'sk-relay-1', attributed: false } });
  const first = await launch({ parts: onRelay });
  // A failure that restarts nevertheless: the login is given up, and the root it had opened must
  // not stay open.
  expect(await first.signIn(ANN)).toEqual({ ok: false, error: 'login-not-attributed', relaunching: true });

  const guest = await launch({ parts: onRelay });
  // The reason has outlived the restart, so the guest's start can tell why nobody is signed in.
  expect([guest.shows, await guest.api.authLoginEnding()]).toEqual(['guest', 'login-not-attributed']);
  expect(await guest.signIn(ANN)).toEqual({ ok: true, relaunching: true });
  const again = await launch();
  // The successful sign-in has cleared the reason, and it doesn't come back with the next start.
  expect([again.shows, await again.api.authLoginEnding()]).toEqual(['home', undefined]);
});

test('without data roots a login that gets no token is no success either', async () => {
  const { launch, cloud } = await createMachine();
  vi.stubEnv('QUORVEL_DATA_ROOTS', 'off');
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'https://relay.example');
  cloud.trials.add({ request: 'POST /tokens', status: 401, body: { error: 'login-required' } });
  const { signIn, api } = await launch({ parts: onRelay });
  // There is no other root to go to, so the reply names no restart. The reason is noted all the
  // same.
  expect(await signIn(ANN)).toEqual({ ok: false, error: 'login-expired' });
  expect(await api.authLoginEnding()).toBe('login-expired');
});

test('without data roots: processes that stay ask for a restart, and a file that stays is no sign-out', async () => {
  const { launch, rootNamed } = await createMachine();
  vi.stubEnv('QUORVEL_DATA_ROOTS', 'off');
  // One false flag of the two is enough to ask for a restart, and both are passed on in the reply.
  const left = { workersClean: false, gatewaysClean: true };
  const { api, signIn } = await launch({ parts: { revertAfterLogout: async () => left } });
  expect(await signIn(ANN)).toEqual({ ok: true, switching: false });
  expect(await api.authLogout()).toEqual({ ok: false, error: 'restart-required', ...left });
  // A folder in the place of the session file can't be removed like a file. The sign-out has to
  // report that, as a session left on disk would sign the user in again.
  mkdirSync(join(rootNamed('home'), SESSION_FILE_NAME));
  expect(await api.authLogout()).toEqual({ ok: false, error: 'session-persist-failed' });
});

test('nothing is sent in the clear to another machine, nor by settings that can’t be read', async () => {
  const { launch, cloud, rootNamed } = await createMachine();
  const { api } = await launch();
  // In turn: plain http to another machine, a name and password in the address, a query, and a
  // scheme that isn't http. The fixture's own address is plain http as well, but stays on this
  // machine.
  for (const address of [
    'http://service.example',
    'https://me:pw@service.example',
    'https://a.example/?b',
    'ftp://a',
  ]) {
    // The address is changed under a running application, so it has to be read for each request
    // and not once at the start.
    vi.stubEnv('QUORVEL_IDENTITY_URL', address);
    expect(await api.authSendCode(ANN, true)).toEqual({ ok: false, status: 0, error: 'identity-config-invalid' });
  }
  rmSync(join(rootNamed('home'), '.env'));
  // A folder can't be read as a file. That must not pass for an absent .env, since the settings in
  // it might name another service.
  mkdirSync(join(rootNamed('home'), '.env'));
  expect(await api.authSendCode(ANN, true)).toMatchObject({ error: 'identity-config-unreadable' });
  expect(cloud.heard).toEqual([]);
});

test('a service that sends its callers elsewhere gets no phone number there', async () => {
  const { launch, cloud } = await createMachine();
  const { api } = await launch();
  const elsewhere = process.env.QUORVEL_IDENTITY_URL;
  // A 307 asks the caller to repeat the request with the same method and body. A client that
  // follows it would hand the phone number on to the new address.
  const mover = createServer((request, answer) =>
    answer.writeHead(307, { location: `${elsewhere}${request.url}` }).end(),
  ).listen(0, '127.0.0.1');
  onTestFinished(() => void mover.close());
  await once(mover, 'listening');
  vi.stubEnv('QUORVEL_IDENTITY_URL', `http://127.0.0.1:${(mover.address() as AddressInfo).port}`);
  // The redirect is reported like a lost network, and the service behind it has heard nothing.
  expect(await api.authSendCode(ANN, true)).toEqual({ ok: false, status: 0, error: 'network' });
  expect(cloud.heard).toEqual([]);
});

/** Nobody may know then whose an earlier version's root is, and a new one would hide it for ever. */
test.each([
  ['who has signed out', { status: 503 }],
  ['whose login names no account', { status: 404 }],
  ['whose login names no account', { status: 429, body: { error: 'too-frequent' } }],
])('a service in trouble hides no root of one %s: %j', async (who, trouble) => {
  const { launch, cloud, rootNamed } = await createMachine();
  cloud.records.accounts.push({ accountId: '42', phone: ANN, installs: ['of-home'] });
  cloud.records.sessions.old = '42';
  const before = await launch();
  // Two ways into the same doubt. A completed gate without an owner makes priorLoginOnRoot true,
  // so the sign-in asks for the account's installations; a login without an account makes it ask
  // whose that login is.
  if (who === 'who has signed out') before.accounts.markLoginGateCompleted();
  else before.accounts.saveSessionForAccount('old', undefined);
  const { signIn } = await launch();
  // Both questions go to this request. The 404 carries no error code and the 429 just asks for
  // patience, so resolveAccountId takes neither for a refusal and returns undefined.
  cloud.trials.add({ request: 'GET /auth/me', ...trouble });
  // The first try uses the trial up and changes nothing on disk. The second one asks again, gets
  // an answer and finds the root to be Ann's.
  expect(await signIn(ANN)).toEqual({ ok: false, error: 'network' });
  expect(await signIn(ANN)).toMatchObject({ ok: true });
  expect(readOwner(rootNamed('home'))).toMatchObject({ accountId: '42' });
});

test.each([
  [403, 'account-suspended'],
  [404, 'account-not-found'],
])('a login whose account the service refuses keeps nobody else out: %i', async (status, error) => {
  const { launch, cloud } = await createMachine();
  (await launch()).accounts.saveSessionForAccount('old', undefined);
  const { signIn } = await launch();
  // Here the 4xx comes with an error code, so resolveAccountId returns null instead of undefined.
  // The earlier login is known to be refused, and the new sign-in goes on without its owner's
  // name. `always` is needed because the question may come more than once.
  cloud.trials.add({ request: 'GET /auth/me', status, body: { error }, always: true });
  expect(await signIn(ANN)).toMatchObject({ ok: true });
});
