import type { DashboardNotification } from '../../../shared/dashboard/protocol.ts';
import { fieldsOf, jsonOf, listOf, textOf } from '../../../shared/record.ts';
import type { Tab } from './tab.ts';

const REQUESTS = ['clarify.request', 'approval.request', 'sudo.request', 'secret.request'];

/**
 * The engine says only once what it asks. Until that is answered the browser keeps it for this very window, so that a
 * page can ask again what an earlier one had asked when it died. Answers never stand there.
 */
export function createOpenRequests(tab: Tab) {
  let open: DashboardNotification[] = [];

  function keep(next: DashboardNotification[]): void {
    open = next;
    try {
      if (open.length > 0) sessionStorage.setItem(keyOf(tab), JSON.stringify(open));
      else sessionStorage.removeItem(keyOf(tab));
    } catch {
      // Full or switched off: after a crash the turn can only be stopped.
    }
  }

  function isAsked({ type, payload }: DashboardNotification): boolean {
    const { questions, approval, secrets } = tab.asking;
    if (type === 'approval.request') return approval !== null;
    return [...questions, ...secrets.map((it) => it.requestId)].includes(textOf(fieldsOf(payload).request_id));
  }

  tab.view.subscribe(() => {
    const left = open.filter(isAsked);
    if (left.length < open.length) keep(left);
  });

  return {
    /** Hears of each event once it is handled. */
    note(event: DashboardNotification): void {
      if (REQUESTS.includes(event.type) && isAsked(event)) keep([...open, event]);
    },
    /** Takes what an earlier page of this conversation was asked, for whatever session the engine has now. */
    takeLeft(): DashboardNotification[] {
      const kept = listOf(jsonOf(sessionStorage.getItem(keyOf(tab)))).map(fieldsOf);
      sessionStorage.removeItem(keyOf(tab));
      return kept.map(({ type, payload }) => ({ type: textOf(type), payload }));
    },
  };
}

const keyOf = ({ conversation }: Tab) => `asked-in-${conversation.storedId}`;
