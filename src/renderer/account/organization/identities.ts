import type { WorkIdentity } from '../../../shared/account.ts';
import type {
  InvitationStatus,
  OrgInvitation,
  OrgMembership,
  OrgSwitchReply,
  WorkIdentityTarget,
} from '../../../shared/organizations/records.ts';
import { createLatest } from '../../latest.ts';
import { mayQuit } from '../../quitting/index.ts';
import { createStore } from '../../store.ts';
import { all, onWindowEvent } from '../../window-events.ts';

export type InvitationAction = 'accept' | 'decline' | 'query';

/** "pending" while its request runs; "unknown" when nobody heard how that ended. */
export type InvitationState = InvitationStatus | 'unknown';

export type SwitchRefusal = Extract<OrgSwitchReply, { ok: false }>;

/** What couldn't be read is absent. */
export interface IdentitiesView {
  identity?: WorkIdentity;
  orgs?: OrgMembership[];
  invitations?: OrgInvitation[];
  invitationStates: Record<string, InvitationState>;
  loading: boolean;
  /** The lists are missing because nobody is signed in. */
  signedOut?: boolean;
  /** One action at a time. A switch that succeeds never ends: the application restarts. */
  action?: 'switch' | 'continue' | 'invitation';
  failedSwitch?: { target: WorkIdentityTarget; refusal: SwitchRefusal };
}

const FRESH: IdentitiesView = { invitationStates: {}, loading: true };

/** Nothing for a failure of any kind: the pane has one sentence for them all. */
export async function answerOf<Reply extends { ok: boolean }>(asked: Promise<Reply>) {
  const reply = await asked.catch(() => undefined);
  return reply?.ok ? (reply as Extract<Reply, { ok: true }>) : undefined;
}

const isSignedOut = (reply: { ok: boolean; error?: string }): boolean => reply.error === 'login-required';

export const mayAct = (view: IdentitiesView) => !view.action && !view.loading;
export const maySwitch = (view: IdentitiesView) => mayAct(view) && view.identity?.switchBlocked === false;

/** The pane's state. An answer to anything that began before the latest read is dropped. */
export function createIdentities() {
  const { get, set, subscribe } = createStore(FRESH);
  const change = (changes: Partial<IdentitiesView>) => set({ ...get(), ...changes });
  const withState = (id: string, state: InvitationState) => ({ ...get().invitationStates, [id]: state });
  const readings = createLatest();

  async function read(): Promise<void> {
    const isCurrent = readings.begin();
    const api = window.ostrelAPI;
    change({ loading: true, identity: undefined, orgs: undefined, invitations: undefined });
    const listing = api.orgList();
    const [identity, list, invited, signedOut] = await Promise.all([
      answerOf(api.orgCurrent()),
      answerOf(listing),
      answerOf(api.orgInvitations()),
      listing.then(isSignedOut, () => false),
    ]);
    if (isCurrent()) {
      change({ loading: false, identity, orgs: list?.orgs, invitations: invited?.invitations, signedOut });
    }
  }

  /** Says in place whether one may switch by now: nobody tells when the work that forbade it has ended. */
  async function lookAgain(): Promise<void> {
    if (!mayAct(get())) return;
    const isCurrent = readings.join();
    const identity = await answerOf(window.ostrelAPI.orgCurrent());
    if (isCurrent() && identity) change({ identity });
  }

  function startOver(): void {
    set(FRESH);
    void read();
  }

  async function switchTo(target: WorkIdentityTarget, identityPickTicket?: string): Promise<void> {
    if (!maySwitch(get()) || !(await mayQuit('switch-identity')) || !maySwitch(get())) return;
    const isCurrent = readings.join();
    change({ action: 'switch', failedSwitch: undefined });
    const reply = await window.ostrelAPI
      .orgSwitch({ ...target, ...(identityPickTicket && { identityPickTicket }) })
      .catch((): SwitchRefusal => ({ ok: false, error: 'org-context-changed' }));
    if (isCurrent() && !reply.ok) change({ action: undefined, failedSwitch: { target, refusal: reply } });
  }

  async function continueBy(proceed: () => Promise<void> | void): Promise<void> {
    if (!mayAct(get())) return;
    const isCurrent = readings.join();
    change({ action: 'continue' });
    await proceed();
    if (isCurrent()) change({ action: undefined });
  }

  /** An answer that may have arrived is never sent again: from then on the invitation can only be looked up. */
  async function actOnInvitation(id: string, action: InvitationAction): Promise<void> {
    const state = get().invitationStates[id];
    const isOpen = state === undefined || (state === 'unknown' && action === 'query');
    if (!mayAct(get()) || !get().identity || !isOpen) return;
    const isCurrent = readings.join();
    change({ action: 'invitation', invitationStates: withState(id, 'pending') });
    const outcome = await outcomeOf(id, action);
    if (!isCurrent()) return;
    change({ action: undefined, invitationStates: withState(id, outcome) });
    if (outcome !== 'accepted') return;
    const list = await answerOf(window.ostrelAPI.orgList());
    if (isCurrent()) change({ orgs: list?.orgs });
  }

  return {
    get,
    subscribe,
    read,
    lookAgain,
    switchTo,
    continueBy,
    actOnInvitation,
    review(): void {
      change({ failedSwitch: undefined });
      void read();
    },
    /** Reads, and follows the login until the returned function is called. */
    start(): () => void {
      startOver();
      return all(onWindowEvent('auth:changed', startOver), readings.forget);
    },
  };
}

async function outcomeOf(id: string, action: InvitationAction): Promise<InvitationState> {
  const api = window.ostrelAPI;
  if (action === 'accept') return (await answerOf(api.orgAcceptInvitation(id))) ? 'accepted' : 'unknown';
  if (action === 'decline') return (await answerOf(api.orgDeclineInvitation(id))) ? 'declined' : 'unknown';
  const status = (await answerOf(api.orgInvitation(id)))?.status;
  return status === undefined || status === 'pending' ? 'unknown' : status;
}
