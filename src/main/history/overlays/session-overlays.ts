import type { HistoryItem } from '../../../shared/history/items.ts';
import { getDbConnection, type Store } from '../store.ts';
import { keepInStore } from '../when-free.ts';
import { deleteSessionContinuation, loadSessionContinuationItems } from './continuation.ts';
import {
  type BackgroundExchangeOverlay,
  deleteProfileSessionBackgroundExchanges,
  loadProfileSessionBackgroundExchanges,
  loadSessionBackgroundExchanges,
} from './exchanges.ts';
import { deleteSessionLocalErrors, loadSessionLocalErrors, type SessionLocalError } from './local-errors.ts';
import { mergeSessionBackgroundExchanges, mergeStoredSessionBackgroundExchanges } from './merge-exchanges.ts';
import { FAR_CLOCK_SLACK, mergeSessionLocalErrors, type Period } from './merge-local-errors.ts';
import { deleteStoredBackgroundExchanges } from './sidecar.ts';
import { deleteTypedWords, typedWords, typedWordsWithoutStore } from './typed-words.ts';

/** What the application adds to a conversation's stored history. */
export interface SessionOverlays {
  continuation: HistoryItem[];
  exchanges: BackgroundExchangeOverlay[];
  errors: SessionLocalError[];
  /** What the user typed in place of this prompt. */
  typedFor?: ((prompt: string) => string | undefined) | undefined;
  /** For a part of the history: the time that it covers. */
  period?: Period;
  /** How far the clocks of the engine and this machine may be apart. */
  clockSlack?: number;
}

export function loadSessionOverlays(db: Store, sessionId: string, profile?: string): SessionOverlays {
  return {
    continuation: loadSessionContinuationItems(db, sessionId),
    exchanges: mergeStoredSessionBackgroundExchanges(
      loadSessionBackgroundExchanges(db, sessionId),
      loadProfileSessionBackgroundExchanges(sessionId, profile),
    ),
    errors: loadSessionLocalErrors(db, sessionId),
    typedFor: typedWords(db)(sessionId),
  };
}

export function mergeSessionOverlays(items: readonly HistoryItem[], overlays: SessionOverlays): HistoryItem[] {
  const all = [...overlays.continuation, ...mergeSessionBackgroundExchanges(items, overlays.exchanges)];
  const { errors, period, clockSlack } = overlays;
  const merged = errors.length > 0 ? mergeSessionLocalErrors(all, errors, period, clockSlack) : all;
  return merged.map((item) => {
    const typed = item.kind === 'user' ? overlays.typedFor?.(item.content) : undefined;
    return typed === undefined ? item : { ...item, typed };
  });
}

/**
 * For the history of an engine elsewhere; `share` picks what belongs to a part of it. A machine without an engine of its
 * own has no store, only the sidecar.
 */
export function applySessionLocalOverlays(
  sessionId: string,
  items: readonly HistoryItem[],
  profile: string,
  share = (all: SessionOverlays) => all,
): HistoryItem[] {
  const db = getDbConnection(true, profile);
  const clockSlack = FAR_CLOCK_SLACK;
  if (db) return mergeSessionOverlays(items, share({ ...loadSessionOverlays(db, sessionId, profile), clockSlack }));
  const exchanges = mergeStoredSessionBackgroundExchanges(
    [],
    loadProfileSessionBackgroundExchanges(sessionId, profile),
  );
  const typedFor = typedWordsWithoutStore(profile, sessionId);
  return mergeSessionOverlays(items, share({ continuation: [], exchanges, errors: [], typedFor }));
}

/** Part of a conversation's deletion. */
export function deleteSessionOverlays(db: Store, sessionIds: readonly string[]): void {
  deleteSessionContinuation(db, sessionIds);
  deleteSessionLocalErrors(db, sessionIds);
  deleteStoredBackgroundExchanges(db, sessionIds);
  deleteTypedWords(db, sessionIds);
}

/**
 * Removes what this machine keeps of conversations that were deleted on another one. A backup may have brought the same
 * ones to both, and those that are still here stay whole.
 */
export async function forgetFarSessions(sessionIds: readonly string[], profile: string): Promise<void> {
  const here = getDbConnection(true, profile)?.prepare('SELECT 1 FROM sessions WHERE id = ?');
  const gone = sessionIds.filter((id) => !here?.get(id));
  deleteProfileSessionBackgroundExchanges(gone, profile);
  await keepInStore(profile, (db) => deleteSessionOverlays(db, gone));
}
