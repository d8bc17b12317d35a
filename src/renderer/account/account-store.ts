import type { AuthStatusReply, WorkIdentity } from '../../shared/account.ts';
import { restoreLastingItems } from '../lasting-items.ts';
import { createLatest } from '../latest.ts';
import { createStore, useStore } from '../store.ts';
import { all, type Off, onWindowEvent, raise } from '../window-events.ts';
import { type BalanceYuan, balanceIn } from './balance.ts';
import { noteUse } from './note-use.ts';

interface AccountReadSnapshot {
  identity?: WorkIdentity;
  organizationName?: string;
  /** Absent until it is read. */
  status?: AuthStatusReply;
  balanceYuan?: BalanceYuan;
  /** Who was signed in when that could last be read. */
  accountId?: string;
}

const TRY_AGAIN_MS = 30_000;

const UNREAD: AccountReadSnapshot = {};
const FAILED: AccountReadSnapshot = { status: { available: false, loggedIn: false, error: 'unavailable' } };

/** Who is signed in, as whom they work and what they have. It runs while somebody listens, and then forgets it all. */
export function createAccountStore() {
  const store = createStore(UNREAD);
  const latest = createLatest();
  let listeners = 0;

  /** Never rejects. Of overlapping reads only the newest publishes. */
  async function refresh(): Promise<void> {
    const isNewest = latest.begin();
    const current = () => isNewest() && listeners > 0;
    await read(current).catch(() => current() && fail());
  }

  const fail = () => store.set({ ...FAILED, accountId: store.get().accountId });

  async function read(current: () => boolean): Promise<void> {
    const api = window.ostrelAPI;
    const identity = await api.orgCurrent();
    if (!current()) return;
    if (!identity.ok) return fail();
    if (identity.kind === 'org') {
      const asked = api.authStatus().catch(() => undefined); // it only tells whether to sign in again
      const organizationName = await nameOf(identity.orgId);
      if (current()) store.set({ identity, organizationName, status: store.get().status });
      const status = await asked;
      if (current()) store.set({ identity, organizationName, status });
      return;
    }

    const [status] = await Promise.all([api.authStatus(), restoreLastingItems()]);
    if (!current()) return;
    const before = store.get();
    const accountId = status.error ? before.accountId : accountIdOf(status);
    const account = { identity, status, accountId };
    store.set({ ...account, balanceYuan: before.accountId === accountId ? before.balanceYuan : undefined });
    if (accountIdOf(status) === undefined) return;

    const balanceYuan = await api.billingBalance().then(balanceIn, () => null);
    if (current()) store.set({ ...account, balanceYuan });
  }

  function startOver(): void {
    store.set(UNREAD);
    void refresh();
  }

  /** A service in trouble is asked again by itself, also for whoever else shows the balance. */
  function tryAgain(): Off {
    const timer = setInterval(() => {
      const { identity, organizationName, status, balanceYuan } = store.get();
      const isNameless = identity?.kind === 'org' && organizationName === undefined;
      if (status?.error || balanceYuan === null || isNameless) raise('balance:refresh');
    }, TRY_AGAIN_MS);
    return () => clearInterval(timer);
  }

  let stopHearing: Off;

  function subscribe(listener: () => void): () => void {
    const off = store.subscribe(listener);
    if (++listeners === 1) {
      stopHearing = all(
        noteUse(),
        onWindowEvent('auth:changed', startOver),
        onWindowEvent('balance:refresh', refresh),
        onWindowEvent('focus', refresh),
        tryAgain(),
        window.ostrelAPI.onRelayManagedLoginRequiredChanged(refresh),
      );
      void refresh();
    }
    return () => {
      off();
      if (--listeners > 0) return;
      stopHearing();
      latest.forget();
      store.set(UNREAD);
    };
  }

  return { get: store.get, subscribe };
}

function accountIdOf({ available, loggedIn, account }: AuthStatusReply): string | undefined {
  return available && loggedIn && account?.accountId ? String(account.accountId) : undefined;
}

async function nameOf(orgId: string | undefined): Promise<string | undefined> {
  const list = await window.ostrelAPI.orgList().catch(() => undefined); // the identity is shown without its name
  return list?.ok ? list.orgs.find((org) => org.orgId === orgId)?.name : undefined;
}

const account = createAccountStore();

const idle = createStore(UNREAD);

/** Whether there is an account service to offer. One that doesn't answer just now still counts. */
export function useAccountOffered(online: boolean): boolean {
  const { status } = useStore<AccountReadSnapshot>(online ? account : idle);
  return online && (!status || status.available || status.error !== undefined);
}

/** What the signed-in person has left, if that is anything; without `asked` nobody looks. */
export function useMoneyLeft(asked: boolean): number | undefined {
  const { balanceYuan } = useStore<AccountReadSnapshot>(asked ? account : idle);
  return balanceYuan && balanceYuan >= 0.01 ? balanceYuan : undefined;
}

/** Whoever else shows the balance asks anew too, or the window would tell two. */
const refresh = () => raise('balance:refresh');

export function useAccountRead() {
  return { ...useStore(account), refresh };
}
