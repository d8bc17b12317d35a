/** The main process hears what each turn runs on: that confirms a box's settings, and a failure has the box looked for. */
import type { ChatTurn } from '../rows/index.ts';
import type { Tab } from './tab.ts';

const begun = new WeakMap<Tab, Map<ChatTurn, Promise<string | null>>>();

async function tell({ options, session: { pin, info } }: Tab, server: string | null): Promise<string | null> {
  if (options.connectionMode !== 'local' || !pin) return null;
  const route = { provider: pin.provider, model: pin.model, baseUrl: pin.baseUrl ?? '' };
  return window.ostrelAPI.beginIntranetModelRequest(
    options.profile,
    route,
    server ? { connectionIdentity: server, info } : undefined,
  );
}

export function beginBoxRequest(tab: Tab, turn: ChatTurn, server: string | null): void {
  const requests = begun.get(tab) ?? new Map<ChatTurn, Promise<string | null>>();
  begun.set(tab, requests);
  // Those that were dropped on the way had no end of their own.
  for (const other of requests.keys()) if (other === turn || other.status !== 'running') endBoxRequest(tab, other);
  requests.set(
    turn,
    tell(tab, server).catch(() => null),
  ); // No prompt depends on it.
}

export function endBoxRequest(tab: Tab, turn: ChatTurn, error?: string): void {
  const request = begun.get(tab)?.get(turn);
  begun.get(tab)?.delete(turn);
  request?.then((id) => (id ? window.ostrelAPI.endIntranetModelRequest(id, error) : undefined)).catch(() => {}); // The root is being left.
}

/** A new session tells of its tool servers only once it works, which is after its first prompt has left. */
export function confirmBoxSettings(tab: Tab, server: string | null): void {
  tell(tab, server)
    .then((id) => (id ? window.ostrelAPI.endIntranetModelRequest(id) : undefined))
    .catch(() => {}); // The next turn tells again.
}
