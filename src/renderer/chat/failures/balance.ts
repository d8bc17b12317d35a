import { isRecord } from '../../../shared/record.ts';
import { balanceIn, balancePromptState, LOW_BALANCE_YUAN, resolveLowBalanceYuan } from '../../account/index.ts';
import { createLatest } from '../../latest.ts';
import { refusalOf } from '../../refusal.ts';
import { createStore } from '../../store.ts';
import { all, onWindowEvent } from '../../window-events.ts';
import { readManagedRelayFlag } from '../readiness/index.ts';

interface Balance {
  /** This user's chats are billed through the managed relay. */
  eligible: boolean;
  dismissed: boolean;
  yuan: number | 'unread' | 'unavailable';
  lowYuan: number;
}

const UNKNOWN: Balance = { eligible: false, dismissed: false, yuan: 'unread', lowYuan: LOW_BALANCE_YUAN };

export function balanceState({ yuan, lowYuan }: Balance) {
  return balancePromptState(yuan === 'unread' ? undefined : yuan === 'unavailable' ? null : yuan, lowYuan);
}

function readBalance(reply: unknown): Partial<Balance> {
  // Whoever has to sign in again has no balance that could be low; the sidebar says so.
  if (isRecord(reply) && reply.error === 'login-required') return { yuan: 'unread' };
  if (!isRecord(reply) || reply.ok !== true) return { yuan: 'unavailable' };
  return { yuan: balanceIn(reply) ?? 'unavailable', lowYuan: resolveLowBalanceYuan(reply.lowBalanceYuan) };
}

/** Follows the signed-in user's balance. A late answer, perhaps for the account before, is dropped. */
export function createBalanceWatch() {
  const { get, set, subscribe } = createStore(UNKNOWN);
  const change = (changes: Partial<Balance>) => set({ ...get(), ...changes });
  const readings = createLatest();

  async function isStillEligible(): Promise<boolean> {
    const isCurrent = readings.join();
    const eligible = await readManagedRelayFlag();
    if (isCurrent()) change({ eligible });
    return isCurrent() && eligible;
  }

  async function refresh(): Promise<void> {
    const isCurrent = readings.begin();
    if (!(await isStillEligible())) return;
    const read = await window.ostrelAPI.billingBalance().then(readBalance, (failure) =>
      // Where nobody keeps balances there is nothing to warn of.
      refusalOf(failure) === 'not-available' ? {} : readBalance(undefined),
    );
    if (isCurrent()) change(read);
  }

  function startOver(): void {
    set(UNKNOWN);
    void refresh();
  }

  return {
    get,
    subscribe,
    refresh,
    isStillEligible,
    dismiss: () => change({ dismissed: true }),
    start(): () => void {
      void refresh();
      return all(
        onWindowEvent('focus', refresh),
        onWindowEvent('balance:refresh', refresh),
        onWindowEvent('auth:changed', startOver),
        window.ostrelAPI.onRootContextInvalidated(startOver),
        // The relay's token may come after the chat, and a change of the model may end the billing.
        window.ostrelAPI.onChatReadinessInvalidated(() => void (get().eligible ? isStillEligible() : refresh())),
        readings.forget,
      );
    },
  };
}
