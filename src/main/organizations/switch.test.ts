/*
 * Plays Ann's way between her personal root and an organisation's, through the application's own
 * API, on a machine and a cloud made by the fixtures. `member` brings her to the point where the
 * choice is open. A switch only shows in the application launched after it, so the tests call
 * `launch` again after each one and read `shows` for the root it works in. The rest covers
 * refusals, relay tokens and the enterprise centre.
 */
import { appendFileSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { invite } from '../../../peers/cloud/org-records.ts';
import { OWNER_FILE, SESSION_FILE_NAME } from '../roots/index.ts';
import { ANN, createMachine, ROUNDED_ID, readIdsExactly } from '../sign-in/machine.fixture.ts';
import { enterpriseCenterUrl } from './enterprise-center.ts';

/** Ann has signed in and accepted an invitation; her choice is still open. */
async function member(accountId?: string) {
  const machine = await createMachine();
  // Entered before the invitation and the sign-in, which both go by the same phone number.
  if (accountId) machine.cloud.records.accounts.push({ accountId, phone: ANN, installs: [] });
  vi.stubEnv('QUORVEL_NEWAPI_BASE_URL', 'https://relay.example');
  const { org, invitation } = invite(machine.cloud.records, ANN, 'Acme');
  // The application that signs in is not the one used afterwards: the invitation is accepted in
  // the next launch.
  await (await machine.launch()).signIn(ANN);
  const app = await machine.launch();
  await app.api.orgAcceptInvitation(invitation.id);
  const status = await app.api.orgIdentityPickStatus();
  // `unreachable` throws, so from here on the ticket is a text that isn't empty.
  const identityPickTicket = (status.ok && status.ticket) || expect.unreachable();
  return { ...machine, ...app, org, toOrg: { target: 'org', orgId: org.id, identityPickTicket } as const };
}

test('the choice leads into the organisation’s root and is used up; the way back needs no network', async () => {
  const { api, toOrg, launch, cloud } = await member();
  expect(await api.orgSwitch(toOrg)).toEqual({ ok: true, relaunching: true });
  const atWork = await launch();
  expect(atWork.shows).toBe('a1001-o501');
  // Cuts each request from now on, so the switch back can succeed only without the service.
  cloud.trials.add({ request: '*', line: 'cut', always: true });
  expect(await atWork.api.orgSwitch({ target: 'personal' })).toMatchObject({ ok: true });
  const home = await launch();
  // A status with no ticket shows that the choice has been used up.
  expect([home.shows, await home.api.orgIdentityPickStatus()]).toEqual(['home', { ok: true }]);
});

test('a sign-out leaves the login in none of the account’s roots', async () => {
  const { api, toOrg, launch, rootNamed } = await member();
  await api.orgSwitch(toOrg);
  // By the time of the sign-out Ann has worked in both roots, so the login could have been left in
  // either. The check lists the roots that still hold a session file and expects none.
  await (await launch()).api.orgSwitch({ target: 'personal' });
  await (await launch()).api.authLogout();
  expect(['home', 'a1001-o501'].filter((name) => existsSync(join(rootNamed(name), SESSION_FILE_NAME)))).toEqual([]);
});

test('the login goes to no other machine in the clear', async () => {
  const { api } = await member();
  // Plain http to another host has to be refused as a wrong configuration, not tried.
  vi.stubEnv('QUORVEL_IDENTITY_URL', 'http://service.example');
  expect(await api.orgList()).toEqual({ ok: false, error: 'identity-config-invalid' });
});

test('the way back finds the personal root under a damaged owner file', async () => {
  const { api, toOrg, launch, rootNamed } = await member();
  await api.orgSwitch(toOrg);
  // Emptied while the organisation's root is the active one, so the way home can't rely on what
  // this file said.
  writeFileSync(join(rootNamed('home'), OWNER_FILE), '');
  await (await launch()).api.orgSwitch({ target: 'personal' });
  expect((await launch()).shows).toBe('home');
});

test('both roots stay hers when her id, which no number holds, is read exactly', async () => {
  const { api, toOrg, launch, cloud } = await member(ROUNDED_ID);
  await api.orgSwitch(toOrg);
  const atWork = await launch();
  await atWork.api.authStatus(); // binds the installation
  // Both roots were made before this line. The launches after it must still take them for hers:
  // she stays logged in, gets home, and returns to the same organisation's root.
  readIdsExactly(cloud.records);
  expect(await (await launch()).api.authStatus()).toMatchObject({ loggedIn: true });
  await (await launch()).api.orgSwitch({ target: 'personal' });
  const home = await launch();
  // Goes without a ticket, as the first switch has already used it up.
  await home.api.orgSwitch({ target: 'org', orgId: toOrg.orgId });
  expect([home.shows, (await launch()).shows]).toEqual(['home', atWork.shows]);
});

type Member = Awaited<ReturnType<typeof member>>;

// A row names the obstacle, sets it up, lays its fields over a sound request and gives the
// expected refusal. In the row about an answer that began meanwhile, the count of runs is 0 until
// the cloud has heard `GET /me/organizations` and 1 from then on, so a count taken only before
// that request would miss it.
test.each<[string, (given: Member) => unknown, object, object]>([
  ['closed', ({ org }) => Object.assign(org, { closed: true }), {}, { reasons: ['org-closed'] }],
  ['not a member', () => {}, { orgId: '77' }, { error: 'org-access-denied', reasons: ['membership-left'] }],
  ['a wrong id', () => {}, { orgId: '0501' }, { error: 'invalid-input' }],
  ['an old ticket', () => {}, { identityPickTicket: 'old' }, { error: 'org-context-changed' }],
  [
    'no network',
    ({ cloud }) => cloud.trials.add({ request: '*', line: 'cut' }),
    {},
    { error: 'org-status-unavailable' },
  ],
  ['work on a server', ({ work }) => work.hasActiveDashboardWork.mockResolvedValue(true), {}, { error: 'runs-active' }],
  [
    'an answer that began while the service was asked',
    ({ work, cloud }) =>
      work.activeRunCount.mockImplementation(() => Number(cloud.heard.includes('GET /me/organizations'))),
    {},
    { error: 'runs-active' },
  ],
  [
    'a process stays',
    ({ exit }) => exit.retireRuntimes.mockResolvedValue(false),
    {},
    { error: 'switch-runtime-not-clean' },
  ],
])('no switch, and the choice stays open: %s', async (_, arrange, request, refusal) => {
  const given = await member();
  // Comes after `member`, so the obstacle can't disturb the sign-in or the accepted invitation.
  arrange(given);
  expect(await given.api.orgSwitch({ ...given.toOrg, ...request })).toMatchObject({ ok: false, ...refusal });
  expect(given.exit.relaunch).not.toHaveBeenCalled();
  // The very same ticket must still be offered, so that Ann can try again.
  expect(await given.api.orgIdentityPickStatus()).toEqual({ ok: true, ticket: given.toOrg.identityPickTicket });
});

// The status alone doesn't decide: a 403 is `denied` only with the error `org-access-denied`,
// while one that says `Forbidden` counts as `silent`, like a 503. The first row changes nothing in
// the service's answer, and the token is replaced.
test.each([
  ['replaced', {}],
  ['silent', { status: 503, body: { error: 'maintenance' } }],
  ['silent', { status: 403, body: { error: 'Forbidden' } }],
  ['denied', { status: 403, body: { error: 'org-access-denied' } }],
  ['refused', { status: 401, body: { error: 'login-required' } }],
])('another token for the one that the relay refused: %s', async (outcome, trial) => {
  const { api, toOrg, launch, cloud } = await member();
  await api.orgSwitch(toOrg);
  await launch();
  cloud.trials.add({ request: 'POST /orgs/:id/runtime-tokens', ...trial });
  const { replaceRelayToken } = await import('../cloud/index.ts'); // the launched application's
  expect(await replaceRelayToken('default')).toBe(outcome);
});

test('of two switches one is let in', async () => {
  const { api, toOrg, exit } = await member();
  const first = api.orgSwitch(toOrg);
  // Starts before the first is awaited. Depending on how far that one has come, this call is
  // answered with `switch-busy` or rejects with `root-locked`; the catch turns the rejection into
  // its message so that both can be compared.
  const second = api.orgSwitch({ target: 'personal' }).catch((error) => error.message);
  expect(await first).toMatchObject({ ok: true });
  expect([{ ok: false, error: 'switch-busy' }, 'root-locked']).toContainEqual(await second);
  expect(exit.relaunch).toHaveBeenCalledOnce();
});

test('the enterprise centre opens from the organisation’s root only', async () => {
  const { api, toOrg, launch, rootNamed } = await member();
  // Ann is still in her personal root, where no organisation is active.
  expect(await api.orgOpenEnterpriseCenter()).toMatchObject({ error: 'org-context-changed' });
  await api.orgSwitch(toOrg);
  const atWork = await launch();
  expect(await atWork.api.orgOpenEnterpriseCenter()).toMatchObject({ error: 'enterprise-center-unconfigured' });
  const { BUILD_SETTINGS } = await import('../../shared/build-settings.ts'); // the launched application's
  // `using` takes the spy off again when the test ends, even if it fails.
  using _centre = vi.spyOn(BUILD_SETTINGS, 'enterpriseCentre', 'get').mockReturnValue('https://built-in.example');
  await atWork.api.orgOpenEnterpriseCenter();
  expect(atWork.openAddress).toHaveBeenCalledWith('https://built-in.example/enterprise/501/');
  // The origin in the root's `.env` goes before the built-in one and is read at each call, so no
  // new launch is needed. Its final slash is not doubled in the address.
  appendFileSync(join(rootNamed(atWork.shows), '.env'), 'QUORVEL_ENTERPRISE_WEB_ORIGIN=https://centre.example/\n');
  await atWork.api.orgOpenEnterpriseCenter();
  expect(atWork.openAddress).toHaveBeenCalledWith('https://centre.example/enterprise/501/');
});

// The default port 443 drops out of the address, and 3000 stays. Plain http passes only with both
// development and this machine. A path, a user name, a backslash or a leading space each refuse
// the origin.
test.each([
  ['https://centre.example:443', false, 'https://centre.example/enterprise/5/'],
  ['http://localhost:3000', true, 'http://localhost:3000/enterprise/5/'],
  ['http://localhost:3000', false, null],
  ['http://centre.example', true, null],
  ['https://centre.example/path', false, null],
  ['https://me@centre.example', false, null],
  ['https://centre.example\\', false, null],
  [' https://centre.example', false, null],
])('the origin %j, in development: %s', (origin, development, address) => {
  expect(enterpriseCenterUrl(origin, '5', development)).toBe(address);
});
