/*
 * Drives the account pane and its store against a stubbed API, mostly through the rendered page
 * and twice through a store of its own. Answers are functions, so a test can change what the
 * service says between two reads, or hold a reply back until the page has reached a certain state.
 * Reads are then set off as in the application, by window events, timers or presses. Where
 * something must not change, a test first waits until the disturbing call has been made, then a
 * moment longer, since a check made at once would pass before the reply arrived.
 */
import { fireEvent, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { nameInQuitQuestion, QuitQuestion } from '../quitting/index.ts';
import { ArtifactDistributionContext, SettingsModalProvider, useSettingsModal } from '../settings/index.ts';
import { onWindowEvent, raise } from '../window-events.ts';
import { AccountPane } from './account-pane.tsx';
import { createAccountStore } from './account-store.ts';
import { ACCOUNT_SECTIONS } from './sections.ts';

/**
 * A personal identity lets the store's read go on to the status and the balance; with `org` it
 * would end at the organisation's name.
 */
const orgCurrent = () => ({ ok: true, kind: 'personal', switchBlocked: false });
const signedIn = (accountId = '1') => ({ available: true, loggedIn: true, account: { accountId, phone: '138' } });
const signedOut = () => ({ available: true, loggedIn: false });
/**
 * The call itself fails, unlike `{ ok: false }`, which is an answer. Callers have to catch it.
 */
const refuse = () => Promise.reject(new Error('root-locked'));
const press = async (name: string | RegExp) => userEvent.click(await screen.findByRole('button', { name }));

/**
 * The API is stubbed before the render, because the store starts reading as soon as the pane
 * subscribes. `answers` comes last in the object and so replaces the defaults.
 */
function showPane(answers: Parameters<typeof stubApi>[0]) {
  stubApi({ orgCurrent, authStatus: signedIn, ...answers });
  render(
    <SettingsModalProvider>
      <AccountPane />
    </SettingsModalProvider>,
  );
}

/**
 * Stands for a place outside the settings that asks for the recharge view. It is a component
 * because the hook works only below the provider.
 */
function TopUpButton() {
  const { openSettings } = useSettingsModal();
  return (
    <button type="button" onClick={() => openSettings('account', { accountView: 'recharge' })}>
      Top up
    </button>
  );
}

beforeEach(() => void setLocale('en'));

test('a service that was in trouble is asked again by itself', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let authStatus: object = { available: true, loggedIn: false, error: 'network' };
  const balances = [{ ok: false }, { ok: true, balanceYuan: 5 }];
  stubApi({ orgCurrent, authStatus: () => authStatus, billingBalance: () => balances.shift() });
  const store = createAccountStore();
  // Subscribing starts the store's 30-second timer, so the clock must be a fake one by now. What
  // it returns stops the timer after the test.
  onTestFinished(store.subscribe(() => {}));
  authStatus = signedIn();
  // Two turns of that timer. A turn asks again only while the status has an error or the balance
  // is null, so nothing more is asked once 5 is there.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(store.get().balanceYuan).toBe(5);
});

test('the same account keeps its balance while it is read again; another never gets it', async () => {
  let accountId = '1';
  // Each request for the balance stays open until the test calls its resolver, which stands here
  // in the order of the requests.
  const balances: ((reply: object) => void)[] = [];
  const billingBalance = () => new Promise((resolve) => balances.push(resolve));
  stubApi({ orgCurrent, authStatus: () => signedIn(accountId), billingBalance });
  const store = createAccountStore();
  const off = store.subscribe(() => {});
  const asked = (count: number) => vi.waitUntil(() => balances.length === count);
  await asked(1);
  balances[0]?.({ ok: true, balanceYuan: 5 });
  await vi.waitUntil(() => store.get().balanceYuan === 5);
  raise('balance:refresh');
  await asked(2);
  // The second request is made only after the new status was published, so this sees the state in
  // between: same account, old balance of 5, answer still due.
  expect(store.get().balanceYuan).toBe(5);

  accountId = '2';
  raise('auth:changed');
  await asked(3);
  // This late answer belongs to the read for account 1. The read for account 2 is the newest by
  // now, so the 6 must be dropped; the third request stays open and the balance undefined.
  balances[1]?.({ ok: true, balanceYuan: 6 });
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(store.get()).toMatchObject({ status: signedIn('2'), balanceYuan: undefined });
  // The only listener leaves, and the store goes back to its empty state.
  off();
  expect(store.get()).toEqual({});
});

test('the form checks the number, asks for consent once, counts down, and outlives a failed request', async () => {
  const authSendCode = vi.fn(() => ({ ok: true }));
  showPane({ authStatus: signedOut, authSendCode, authVerify: refuse });
  const phone = await screen.findByLabelText('Phone number');
  // Typed without a click: the text goes to whatever has the focus, which the pane asks for with
  // `autoFocus`.
  await userEvent.keyboard('12x800000001');
  await press('Send code');
  screen.getByText('Invalid phone number');
  await userEvent.clear(phone);
  await userEvent.paste('+86 138 0000 0001');
  expect(screen.queryByText('Invalid phone number')).toBeNull();
  await press('Send code');
  expect(authSendCode).not.toHaveBeenCalled();
  await press('Agree & continue');
  await screen.findByRole('button', { name: /Resend \(\d+s\)/ });
  // Exactly one request, made after the consent, with the number cut down to its 11 digits.
  expect(authSendCode.mock.calls).toEqual([['13800000001', true]]);

  // No second `Agree & continue` follows: the consent given for the code also holds for the
  // sign-in. `authVerify` rejects here, and the button must not stay busy after that.
  await userEvent.type(screen.getByLabelText('Verification code'), '123456{Enter}');
  await screen.findByText('Something went wrong, try again');
  expect(screen.getByRole('button', { name: 'Sign in' }).getAttribute('aria-busy')).toBeNull();
});

test('a refused code makes room for the next one', async () => {
  showPane({ authStatus: signedOut, authVerify: () => ({ ok: false, error: 'wrong-code' }) });
  await userEvent.type(await screen.findByLabelText('Phone number'), '13800000001');
  const code = screen.getByLabelText<HTMLInputElement>('Verification code');
  await userEvent.type(code, '000000{Enter}');
  await press('Agree & continue');
  await screen.findByText('Wrong code');
  await userEvent.click(code);
  // Pasted without clearing the field first. Had `000000` stayed in the way, the value couldn't be
  // exactly `123456`.
  await userEvent.paste('123456');
  expect(code.value).toBe('123456');
});

test('a guest is asked before a sign-in loses something, and keeps the code', async () => {
  onTestFinished(nameInQuitQuestion(() => ({ text: 'A memory' })));
  const authVerify = vi.fn(() => ({ ok: true, relaunching: true }));
  // True for the first call only: the first attempt meets a chat at work, later ones get as far as
  // the question.
  const isChatAtWork = vi.fn(() => false).mockReturnValueOnce(true);
  showPane({ authStatus: signedOut, authVerify, isChatAtWork, dataRootTag: 'guest' });
  render(<QuitQuestion />);
  await userEvent.type(await screen.findByLabelText('Phone number'), '13800000001');
  await userEvent.type(screen.getByLabelText('Verification code'), '123456{Enter}');
  await press('Agree & continue');
  await screen.findByText('A chat is at work. Sign in when it has finished.');
  await press('Sign in');
  await press('Cancel');
  expect(authVerify).not.toHaveBeenCalled();
  await press('Sign in');
  // As before `Cancel`, one press brings the question; the next one answers it. The code was typed
  // only once, so the form must have kept it through the refusal and the cancelling.
  await press('Sign in');
  expect(authVerify).toHaveBeenCalledWith('13800000001', '123456');
});

test('a payment that ends after one has left its code shows in the balance', async () => {
  const order = { orderId: 'o1', qrPngBase64: 'AAAA', amountFen: 2000, expiresAt: Date.now() + 60_000 };
  // The key ends with the account's id, here 7. The service gives it as a number, and the store
  // makes it a string.
  localStorage.setItem('quorvel.recharge.pending.v1.7', JSON.stringify(order));
  onTestFinished(() => localStorage.clear());
  const paid = Promise.withResolvers<unknown>();
  showPane({
    authStatus: () => ({ available: true, loggedIn: true, account: { accountId: 7 } }),
    billingBalance: () => ({ ok: true, balanceYuan: isPaid ? 25 : 5 }),
    rechargeWechatStatus: () => paid.promise,
  });
  // `billingBalance` reads this variable although it is declared below. That works because the
  // store awaits the identity and the status first, so the balance is asked for only after this
  // line has run.
  let isPaid = false;
  await screen.findByText('¥5.00');
  // Set before the payment is reported, so that the read which follows already finds 25.
  isPaid = true;
  paid.resolve({ ok: true, status: 'credited' });
  await screen.findByText('¥25.00');
});

test('who comes back to the account has the balance read anew wherever it is shown', async () => {
  showPane({ billingBalance: () => ({ ok: true, balanceYuan: 5 }) });
  await press('Top up');
  const read = vi.fn();
  // Listens only from here on, so that the count covers the way back and nothing that happened
  // earlier.
  onTestFinished(onWindowEvent('balance:refresh', read));
  await press(/Back/);
  expect(read).toHaveBeenCalledOnce();
});

test('a code that somebody pays stays in sight while the account can’t be read', async () => {
  const order = { orderId: 'o1', qrPngBase64: 'AAAA', amountFen: 2000, expiresAt: Date.now() + 60_000 };
  localStorage.setItem('quorvel.recharge.pending.v1.1', JSON.stringify(order));
  onTestFinished(() => localStorage.clear());
  const authStatus = vi.fn<() => object>(signedIn);
  showPane({
    authStatus,
    billingBalance: () => ({ ok: true, balanceYuan: 5 }),
    rechargeWechatStatus: () => ({ ok: false }),
  });
  await press(/Top up/);
  // The stored order's 2000 fen, shown in yuan.
  await screen.findByText('¥20.00');
  // On an error the store keeps the last known `accountId`, and the pane shows the top-up as long
  // as there is one. Without that the sight of the code would be lost to a failed read.
  authStatus.mockReturnValue({ available: true, loggedIn: false, error: 'network' });
  raise('balance:refresh');
  await vi.waitFor(() => expect(authStatus.mock.results.at(-1)?.value).toMatchObject({ error: 'network' }));
  await new Promise((resolve) => setTimeout(resolve, 50));
  screen.getByText('¥20.00');
});

test.each([
  ['a refund is due', () => ({ ok: false, error: 'refund-required', refundableYuan: 12.5 }), '¥12.50'],
  ['a top-up runs', () => ({ ok: false, error: 'pending-recharge' }), /recharge order in progress/],
  ['the request fails', refuse, /Service busy/],
  ['the application restarts', () => ({ ok: true, relaunching: true }), /Quorvel will restart/],
  ['an earlier try has ended the account', () => ({ ok: false, error: 'login-required' }), 'Sign in again'],
])('deleting takes the exact word, and says so when %s', async (_, answer, text) => {
  const authStatus = vi.fn<() => object>(signedIn);
  function authDeleteAccount() {
    // Only in the last row does the service ask for a new sign-in once the deletion was tried. The
    // expected text doubles as the switch for that.
    if (text === 'Sign in again') authStatus.mockReturnValue({ available: true, loggedIn: false, signInAgain: true });
    return answer();
  }
  showPane({ authStatus, authDeleteAccount });
  for (const name of ['Delete account', 'Continue', /I understand/]) await press(name);
  // The blank at the end makes the word wrong, so the button stays disabled until Backspace leaves
  // exactly `DELETE`.
  await userEvent.keyboard('DELETE ');
  expect(screen.getByRole('button', { name: /Confirm delete/ })).toHaveProperty('disabled', true);
  await userEvent.keyboard('{Backspace}');
  await press(/Confirm delete/);
  await screen.findByText(text);
  expect(screen.queryByRole('button', { name: 'Sign out', busy: true })).toBeNull();
});

test('bills stay in sight while a slow service is asked for them again', async () => {
  const answers = [{ ok: true, records: [{ id: '1', status: 'credited', amountYuan: 20 }] }];
  // The first request gets the list, every later one a promise that never settles, like a service
  // that takes its time.
  const billingHistory = vi.fn(() => answers.shift() ?? new Promise(() => {}));
  showPane({ billingHistory });
  await press('Billing history');
  await screen.findByText('+¥20.00');
  raise('balance:refresh');
  await vi.waitFor(() => expect(billingHistory).toHaveBeenCalledTimes(2));
  await new Promise((resolve) => setTimeout(resolve, 20));
  screen.getByText('+¥20.00');
});

test('who has refused bills read again sees that the service is asked', async () => {
  const answers = [{ ok: false, error: 'maintenance' }];
  showPane({ billingHistory: () => answers.shift() ?? new Promise(() => {}) });
  await press('Billing history');
  await press('Retry');
  // The second request never ends, so the button can only have gone because the pane shows that it
  // is asking.
  await vi.waitFor(() => expect(screen.queryByRole('button', { name: 'Retry' })).toBeNull());
});

test.each(['network', 'maintenance'])('who can’t be shown for “%s” can sign out all the same', async (error) => {
  showPane({ authStatus: () => ({ available: true, loggedIn: false, error }) });
  await screen.findByRole('button', { name: 'Sign out' });
});

test('who can’t sign out while the engine is updated hears why', async () => {
  showPane({ authLogout: () => ({ ok: false, error: 'switch-busy' }) });
  await press('Sign out');
  // The pane and the dialog both have a button of this name; `within` takes the one that confirms.
  fireEvent.click(within(screen.getByRole('alertdialog')).getByRole('button', { name: 'Sign out' }));
  await screen.findByText(/the engine is being updated/);
});

test('an organisation’s identity stands in place of the account', async () => {
  showPane({
    orgCurrent: () => ({ ok: true, kind: 'org', orgId: '5' }),
    orgList: () => ({ ok: true, orgs: [{ orgId: '5', name: 'Acme' }] }),
    orgOpenEnterpriseCenter: () => ({ ok: false, error: 'enterprise-center-unconfigured' }),
  });
  // The name comes from the list's entry whose `orgId` equals that of the identity, `5`.
  await screen.findByText('Acme');
  await press('Open enterprise center');
  await screen.findByText('The enterprise center is not set up yet');
});

// The prefix `+86`, `86` or `0086` goes, as do blanks and dashes, and the same 11 digits remain.
// The text arrives key by key, so this has to work on a half-typed number too.
test.each(['+86 138 0000 0001', '8613800000001', '0086-13800000001'])('%s may be typed', async (typed) => {
  showPane({ authStatus: signedOut });
  const phone = await screen.findByLabelText<HTMLInputElement>('Phone number');
  await userEvent.type(phone, typed);
  expect(phone.value).toBe('13800000001');
});

test('wide digits are plain ones, and what an input method still composes stays as it is', async () => {
  showPane({ authStatus: signedOut });
  const phone = await screen.findByLabelText<HTMLInputElement>('Phone number');
  await userEvent.type(phone, '１３８00');
  expect(phone.value).toBe('13800');
  // Between 3 and 8. The caret must stay behind each digit put in: if it jumped to the end after
  // the 9, the 7 would land there and give `1398007`.
  phone.setSelectionRange(2, 2);
  await userEvent.keyboard('９７');
  expect(phone.value).toBe('1397800');

  fireEvent.compositionStart(phone);
  // While composing, even letters stay, since a changed value would disturb the input method. Only
  // the end of the composition turns the wide digit into a plain one.
  fireEvent.input(phone, { target: { value: '1397800yi' }, isComposing: true });
  expect(phone.value).toBe('1397800yi');
  fireEvent.input(phone, { target: { value: '1397800１' }, isComposing: true });
  fireEvent.compositionEnd(phone);
  expect(phone.value).toBe('13978001');
});

test('the settings’ entry “Account” leads back from its other views', async () => {
  stubApi({
    orgCurrent,
    authStatus: signedIn,
    billingBalance: () => ({ ok: true, balanceYuan: 5 }),
  });
  render(
    <ArtifactDistributionContext value="online">
      <SettingsModalProvider account={ACCOUNT_SECTIONS}>
        <TopUpButton />
      </SettingsModalProvider>
    </ArtifactDistributionContext>,
  );
  await press('Top up');
  await press('View bills');
  // `View bills` was chosen inside the pane, and such a choice counts only while its `openSeq` is
  // that of the current request. The entry must therefore overrule both it and the recharge view
  // asked for at first.
  await press('Account');
  await screen.findByText('Account details');
  await press('Language');
  await press('Account');
  await screen.findByText('Account details');
});
