/*
 * Serves the two requests with which a window links a saved model to an account. The first fetches
 * a proof from the model library and, when asked by id and there are choices, keeps it for that
 * window under a new token. The second has to bring this token back while data root, connection
 * and active profile are still the same. The page never receives the proof's profile or revision.
 */
import { randomUUID } from 'node:crypto';
import type { modelsChannels } from '../../bridge/channels/models.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { ContextAccountOffer, ContextAccountQuery } from '../../shared/models/saved-model.ts';
import { isRecord } from '../../shared/record.ts';
import {
  bindLegacyContextWindowAccount,
  type ContextWindowAccountProof,
  getLegacyContextWindowAccount,
} from '../model-library/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';

interface ContextAccountDeps {
  /** Holds while the data root and the connection stay as they are now. */
  captureContext(): () => boolean;
  libraryChanged(): void;
}

interface PendingEdit {
  token: string;
  proof: ContextWindowAccountProof;
  isCurrent(): boolean;
}

/** Linking a saved model to an account takes two requests; the token says that the second answers the first. */
export function createContextAccountHandlers({ captureContext, libraryChanged }: ContextAccountDeps) {
  // One edit per window: a newer offer replaces the older, and the weak key lets an edit go with
  // its window.
  const edits = new WeakMap<AppWindow, PendingEdit>();

  function offer(window: AppWindow, query: ContextAccountQuery, profile: string): ContextAccountOffer | null {
    const isActive = () => profile === profileOrActive();
    if ('id' in query) {
      // Comes before every check, so the older token is void even if this query ends without an
      // offer. A query without an id leaves it alone.
      edits.delete(window);
      if (typeof query.id !== 'string' || !isActive()) return null;
    }
    const proof = getLegacyContextWindowAccount(query, profile);
    if (!proof) return null;
    const { profile: _, revision: __, ...offered } = proof;
    if (!('id' in query) || proof.choices.length === 0) return offered;
    const token = randomUUID();
    // Has to be captured now, since the later request is compared with the state at the time of
    // the offer.
    const sameContext = captureContext();
    edits.set(window, { token, proof, isCurrent: () => sameContext() && isActive() });
    return { ...offered, token };
  }

  return {
    'get-model-context-account': {
      fromPage({ window }, query, profile) {
        try {
          return isRecord(query) ? offer(window, query, profileOrActive(profile)) : null;
        } catch {
          return null; // Files that can't be read offer no account.
        }
      },
    },
    'bind-model-context-account': {
      fromPage({ window }, token, provider) {
        const edit = edits.get(window);
        if (!edit || edit.token !== token || !edit.isCurrent() || typeof provider !== 'string') return false;
        // The token is spent before the attempt, so a link that fails needs a new offer. A request
        // refused above leaves the edit in place.
        edits.delete(window);
        try {
          if (!bindLegacyContextWindowAccount(edit.proof, provider, edit.proof.profile)) return false;
        } catch (error) {
          console.warn('[models] the account was not linked:', (error as Error).message);
          return false;
        }
        libraryChanged();
        return true;
      },
    },
  } satisfies Handlers<typeof modelsChannels>;
}
