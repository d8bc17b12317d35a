import { randomUUID } from 'node:crypto';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { SessionDeletionPreview } from '../../../shared/history/items.ts';
import { describeSessionDeletion, type SessionDeletionRow } from './plan.ts';

const MAX_PLANS = 32;

/** What the user was shown, and for which engine. */
export interface DeletionPlan {
  mode: ConnectionMode;
  profile: string;
  ids: string[];
  rows: SessionDeletionRow[];
  /** False once the data root or the connection has changed. */
  current: () => boolean;
  /** Names the engine, for one on another machine. */
  targetKey?: string;
}

/** Previews that wait for the user's answer. Each is good for one deletion. */
export function createDeletionConfirmations<Plan extends DeletionPlan = DeletionPlan>() {
  const plans = new Map<string, Plan>();

  function confirmableSessionDeletion(plan: Plan): SessionDeletionPreview {
    const segments = new Set(plan.rows.map((row) => row.segment_id));
    const complete = plan.ids.length > 0 && plan.ids.every((id) => segments.has(id));
    if (!complete || !plan.current()) throw scopeChanged();
    const [oldest] = plans.keys();
    if (plans.size >= MAX_PLANS && oldest) plans.delete(oldest);
    const token = randomUUID();
    plans.set(token, plan);
    return { conversations: describeSessionDeletion(plan.rows, plan.ids), token };
  }

  /** The plan behind a token, for the same conversations of the same engine. The token is spent whatever comes of it. */
  function takeSessionDeletionConfirmation(
    token: string,
    request: Pick<DeletionPlan, 'mode' | 'profile' | 'ids' | 'targetKey'>,
  ): Plan {
    const plan = plans.get(token);
    plans.delete(token);
    const same = plan && identity(plan) === identity(request);
    if (!same || !plan.current()) throw scopeChanged();
    return plan;
  }

  return { confirmableSessionDeletion, takeSessionDeletionConfirmation };
}

const identity = ({ mode, profile, ids, targetKey }: Pick<DeletionPlan, 'mode' | 'profile' | 'ids' | 'targetKey'>) =>
  JSON.stringify([mode, profile, targetKey, ids]);

const scopeChanged = () => new Error('session-deletion-scope-changed');
