import { useEffect, useState } from 'react';
import { createLatest } from '../../latest.ts';
import { createStore, useStore } from '../../store.ts';
import { all, onWindowEvent } from '../../window-events.ts';
import { answerOf } from './identities.ts';

interface PickView {
  /** While there is one, the user has to choose. */
  ticket?: string;
  error?: 'unreadable' | 'notCompleted';
}

const NOTHING: PickView = {};

/** The choice of the work identity that a sign-in leaves open. Only who has nothing to choose from is spared it. */
export function createIdentityPick() {
  const { get, set, subscribe } = createStore(NOTHING);
  const readings = createLatest();

  async function find(isCurrent: () => boolean): Promise<PickView> {
    const api = window.ostrelAPI;
    const status = await answerOf(api.orgIdentityPickStatus());
    if (!status) return { error: 'unreadable' };
    const { ticket } = status;
    if (!ticket) return NOTHING;
    const [list, invited] = await Promise.all([answerOf(api.orgList()), answerOf(api.orgInvitations())]);
    // Whoever is to sign in again chooses after that.
    if (!(list && invited) && (await api.authStatus().catch(() => undefined))?.signInAgain) return NOTHING;
    if (!isCurrent() || list?.orgs.length !== 0 || invited?.invitations.length !== 0) return { ticket };
    return (await answerOf(api.orgIdentityPickDone(ticket))) ? NOTHING : { error: 'unreadable' };
  }

  function forget(): void {
    readings.forget();
    set(NOTHING);
  }

  async function read(): Promise<void> {
    forget();
    const isCurrent = readings.join();
    const found = await find(isCurrent);
    if (isCurrent()) set(found);
  }

  async function continuePersonal(): Promise<void> {
    const { ticket } = get();
    const isCurrent = readings.join();
    const done = ticket && (await answerOf(window.ostrelAPI.orgIdentityPickDone(ticket)));
    if (ticket && isCurrent()) set(done ? NOTHING : { ticket, error: 'notCompleted' });
  }

  function start(): () => void {
    void read();
    return all(onWindowEvent('auth:changed', read), forget);
  }

  return { get, subscribe, read, continuePersonal, dismiss: forget, start };
}

export type IdentityPick = ReturnType<typeof useIdentityPick>;

/** `applies` on the main screen of the online edition, while the sign-in gate is away. */
export function useIdentityPick(applies: boolean) {
  const [pick] = useState(createIdentityPick);
  useEffect(() => (applies ? pick.start() : undefined), [applies, pick]);
  const { read, continuePersonal, dismiss } = pick;
  return { ...useStore(pick), read, continuePersonal, dismiss };
}
