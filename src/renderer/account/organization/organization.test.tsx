/*
 * Drives the identity pane through its visible buttons and texts, and the choice after a sign-in
 * through its store, both against a stubbed API. The pane tests render with `showPane`, act by
 * accessible name and then look at the screen or at the calls the stub received. They cover
 * invitations, refused, blocked and confirmed switches, and a missing login. The last table skips
 * the rendering and compares the view that `read` leaves behind.
 */
import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { nameInQuitQuestion, QuitQuestion } from '../../quitting/index.ts';
import { SettingsModalProvider } from '../../settings/index.ts';
import { raise } from '../../window-events.ts';
import { OrgIdentityPane } from './pane.tsx';
import { createIdentityPick } from './pick.ts';

const org = { orgId: '5', name: 'Acme', role: 'member', access: { ok: true, reasons: [] } };
const invitation = { invitationId: '7', orgName: 'Beta', canUse: true, expiresAt: '2027-01-02T03:04:05.000Z' };
const failed = () => ({ ok: false, error: 'network' });
/**
 * Waits for the button to appear, so a test can go on right after a press that triggers another
 * read.
 */
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name });
const press = async (name: string) => userEvent.click(await button(name));

/**
 * Starts from a personal identity with one organization and one invitation. `answers` is spread
 * last and replaces single calls.
 */
function showPane(answers: Parameters<typeof stubApi>[0]) {
  stubApi({
    orgCurrent: () => ({ ok: true, kind: 'personal', switchBlocked: false }),
    orgList: () => ({ ok: true, orgs: [org] }),
    orgInvitations: () => ({ ok: true, invitations: [invitation] }),
    ...answers,
  });
  render(
    <SettingsModalProvider>
      <OrgIdentityPane />
    </SettingsModalProvider>,
  );
}

// The names and patterns in these tests are English. `void` makes the hook return nothing, as
// vitest would run a returned function as clean-up.
beforeEach(() => void setLocale('en'));

test('an answer that may have arrived is only looked up, also after a new read', async () => {
  // The stub closes over this variable, so assigning it later changes what the next check is told.
  let status = 'pending';
  showPane({ orgAcceptInvitation: failed, orgInvitation: () => ({ ok: true, status }) });
  await press('Accept the invitation from Beta');
  await press('Check invitation from Beta');
  await press('Reload identities');
  await button('Check invitation from Beta');
  // The accept call failed without saying whether it arrived, so neither answer may be offered
  // again, even after the reload.
  expect(screen.queryByRole('button', { name: /Accept|Decline/ })).toBeNull();
  status = 'accepted';
  await press('Check invitation from Beta');
  await screen.findByText(/^Accepted/);
});

test('an invitation from an organization without a name has words for it', async () => {
  showPane({ orgInvitations: () => ({ ok: true, invitations: [{ ...invitation, orgName: ' ' }] }) });
  await button('Accept the invitation from Unnamed organization');
  screen.getByText('Unnamed organization');
});

test('what the account before was answered is not shown to the next', async () => {
  // Keeps the decline under way until the account has changed. The late success must then not mark
  // the row, which is why its button is found enabled.
  const answer = Promise.withResolvers();
  showPane({ orgDeclineInvitation: () => answer.promise });
  await press('Decline the invitation from Beta');
  await act(async () => void raise('auth:changed'));
  await act(async () => answer.resolve({ ok: true }));
  expect((await button('Decline the invitation from Beta')).disabled).toBe(false);
});

test.each([
  [{ error: 'org-access-denied', reasons: ['no-usage-grant'] }, /hasn’t granted you/],
  [{ error: 'org-access-denied', reasons: [] }, /can’t be confirmed/],
  [{ error: 'switch-port-conflict', port: 8642 }, /8642/],
  [{ error: 'switch-root-failed' }, /wasn’t completed/],
])('a switch refused with %j says why, and can be tried again', async (refusal, words) => {
  // The queued refusal answers the first call; later calls get the success set below. The retry
  // thus has to repeat the same target to pass.
  const orgSwitch = vi.fn().mockReturnValueOnce({ ok: false, ...refusal });
  showPane({ orgSwitch: orgSwitch.mockReturnValue({ ok: true, relaunching: true }) });
  await press('Switch to Acme');
  await screen.findByText(words);
  await press('Try again');
  expect(orgSwitch).toHaveBeenLastCalledWith({ target: 'org', orgId: '5' });
  // With `relaunching: true` the switch stays closed although the call has succeeded.
  expect((await button('Switch to Acme')).disabled).toBe(true);
});

test('who isn’t signed in is asked to sign in: trying again wouldn’t help', async () => {
  const refused = () => ({ ok: false, error: 'login-required' });
  showPane({ orgList: refused, orgInvitations: refused });
  await button('Sign in');
  expect(screen.queryByRole('button', { name: 'Retry' })).toBeNull();
});

test('a switch asks first about what it would lose', async () => {
  // The returned function is run when the test ends, so the named loss doesn't reach the question
  // in other tests.
  onTestFinished(nameInQuitQuestion((ending) => (ending === 'switch-identity' ? { text: 'A memory' } : undefined)));
  const orgSwitch = vi.fn(() => ({ ok: true, relaunching: true }));
  showPane({ orgSwitch });
  render(<QuitQuestion />);
  await press('Switch to Acme');
  screen.getByText('A memory');
  await press('Cancel');
  expect(orgSwitch).not.toHaveBeenCalled();
  await press('Switch to Acme');
  await press('Switch');
  expect(orgSwitch).toHaveBeenCalledOnce();
});

test('nobody switches under a running answer, and its end is noticed', async () => {
  // `shouldAdvanceTime` lets the fake clock run along with the real one; otherwise the waiting
  // `find` queries could hang.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  let switchBlocked = true;
  showPane({ orgCurrent: () => ({ ok: true, kind: 'personal', switchBlocked, blockReason: 'runs-active' }) });
  await screen.findByText(/A chat is at work/);
  expect((await button('Switch to Acme')).disabled).toBe(true);
  switchBlocked = false;
  // 3000 ms is past the pane's polling interval of 2000 ms, so one more look at the identity has
  // taken place.
  await act(() => vi.advanceTimersByTimeAsync(3000));
  expect([(await button('Switch to Acme')).disabled, screen.queryByText(/A chat is at work/)]).toEqual([false, null]);
});

// Columns: case, replaced answers, expected view, expected calls of `orgIdentityPickDone`. Two
// empty lists complete the pick by themselves, once. An unreadable list isn't an empty one: the
// ticket stays and nothing is completed.
test.each([
  ['nothing to choose from', {}, {}, 1],
  ['an organisation', { orgList: () => ({ ok: true, orgs: [org] }) }, { ticket: 't' }, 0],
  ['invitations that can’t be read', { orgInvitations: failed }, { ticket: 't' }, 0],
  ['a damaged marker', { orgIdentityPickStatus: failed }, { error: 'unreadable' }, 0],
])('the choice after a sign-in, with %s', async (_, answers, shown, completions) => {
  const orgIdentityPickDone = vi.fn(() => ({ ok: true }));
  stubApi({
    orgIdentityPickStatus: () => ({ ok: true, ticket: 't' }),
    orgList: () => ({ ok: true, orgs: [] }),
    orgInvitations: () => ({ ok: true, invitations: [] }),
    orgIdentityPickDone,
    ...answers,
  });
  const pick = createIdentityPick();
  await pick.read();
  expect([pick.get(), orgIdentityPickDone.mock.calls.length]).toEqual([shown, completions]);
});
