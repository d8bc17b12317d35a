import type { PendingRechargeOrder } from '../shared/billing/records.ts';
import type { ConfigHealthReport } from '../shared/engine/config-health.ts';
import type { CatalogRefreshResult } from '../shared/models/model-discovery.ts';

/** What the parts of the page tell each other: the detail of each window event. */
export interface WindowEvents {
  /** Somebody signed in or out. Everyone who shows something of an account reads it anew. */
  'auth:changed': [];
  'login-gate:open': [];
  'balance:refresh': [];
  'quorvel:recharge-pending-saved': [saved: { accountId: string; order: PendingRechargeOrder }];
  /** Shows a page by its name, or the skills or tools of the active profile; only that form can be taken. */
  'navigation:goto': [to: string | { target: 'tools' | 'skills'; profile: string }];
  /** Shows a stored conversation of the active profile in a tab. */
  'conversation:open': [conversation: { sessionId: string; title: string }];
  /** Whether chats can run may have changed. Everyone who cares asks anew. */
  'chat-readiness:invalidated': [];
  'model-picker:open': [];
  /** The user has chosen a chat's model or folder. */
  'chat-choice-made': [];
  /** A refresh of the managed catalog has ended, whoever asked for it. */
  'model-catalog-refresh-result': [result: CatalogRefreshResult];
  'ostrel-session-context-folder-changed': [conversation: { sessionId: string }];
  'ostrel-config-health-updated': [report: ConfigHealthReport];
  'quorvel:reasoning-display': [];
  /** A web link was clicked: its address as it was written. The chat that shows it takes the event. */
  'web-preview:navigate': [address: string];
  /** The ids of the conversations that the sidebar lists. */
  'conversations:listed': [sessionIds: readonly string[]];
  /** The engine on this computer has started for a chat of this profile: what was said of its failure is over. */
  'local-engine-started': [profile: string];
  /** An engine on another machine answers again. */
  'engine-line-back': [];
  /** All chats are shown, and the user wants to search for others. */
  'conversations:search-again': [];
  /** A conversation of talk alone was stored: no turn's end brings it into the lists. */
  'voice-transcript-stored': [];
  /** Somebody speaks, and may touch nothing for long. */
  'voice:heard': [];
  /** The conversations of these profiles, some of which may be new, are those of the backup; `active` is to be shown. */
  'backup-imported': [imported: { profiles: string[]; active?: string }];
}

type DetailOf<Payload> = Payload extends [infer Detail] ? Detail : null;
type HeardEvents = WindowEventMap &
  Pick<DocumentEventMap, 'visibilitychange'> & {
    [Name in keyof WindowEvents]: CustomEvent<DetailOf<WindowEvents[Name]>>;
  };

/** These two happen to the document; the others to the window. */
const targetOf = (name: string) => (['web-preview:navigate', 'visibilitychange'].includes(name) ? document : window);

/** Whether a listener took the event, which it does by `preventDefault`. */
export function raise<Name extends keyof WindowEvents>(name: Name, ...[detail]: WindowEvents[Name]): boolean {
  return !targetOf(name).dispatchEvent(new CustomEvent(name, { detail, cancelable: true }));
}

export type Off = () => void;

/** Hears one of the page's own events, or of the browser's. */
export function onWindowEvent<Name extends keyof HeardEvents>(
  name: Name,
  listener: (event: HeardEvents[Name]) => void,
): Off {
  targetOf(name).addEventListener(name, listener as EventListener);
  return () => targetOf(name).removeEventListener(name, listener as EventListener);
}

/** Ends several subscriptions as one. */
export function all(...offs: Off[]): Off {
  return () => {
    for (const off of offs) off();
  };
}
