import type { historyChannels } from '../../bridge/channels/history.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { SessionDeletionResult } from '../../shared/history/items.ts';
import {
  assertSessionDeletionScope,
  createDeletionConfirmations,
  type DeletionPlan,
  describeSessionDeletion,
  forgetFarSessions,
  lockSessionContextFolders,
  normalizeDeletionIds,
  type SessionDeletionRow,
  type SessionFolderScope,
} from '../history/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { RemoteError } from './failure.ts';

/** What the engine's machine says would go. */
export interface FarPlan {
  rows: Omit<SessionDeletionRow, 'folders'>[];
}

/** One profile of one engine, as the connection is at this moment. */
export interface DeletionTarget<Plan extends FarPlan> {
  scope: SessionFolderScope;
  /** False once the data root or the connection is another one. */
  current(): boolean;
  preview(ids: string[]): Promise<Plan>;
  /** Deletes exactly the plan, or fails with a code; one that ends in "result-unknown" says that nobody knows. */
  commit(ids: string[], plan: Plan): Promise<void>;
  /** The project folders that this machine has bound to the sessions. */
  folders(segmentIds: string[]): ReadonlyMap<string, Iterable<string>>;
  /** They are gone there, and the connection is still the same. */
  deleted?(segmentIds: string[]): void;
}

const PLACES = {
  // An engine behind an address can't be asked what became of a request, so a doubt lasts until the next start.
  http: { mode: 'remote', needsPreview: true, keepsDoubts: true },
  ssh: { mode: 'ssh', needsPreview: false, keepsDoubts: false },
} as const;

const segmentsOf = ({ rows }: FarPlan): string[] => rows.map((row) => row.segment_id);

/**
 * The deletion channels for an engine on another machine. The engine knows which sessions make a conversation; this
 * side adds their project folders, the token that is good for one deletion, and the memory of unknown outcomes.
 */
export function createRemoteDeletion<Plan extends FarPlan>(
  place: keyof typeof PLACES,
  targetOf: (profile: string | undefined) => DeletionTarget<Plan>,
) {
  type Target = DeletionTarget<Plan>;
  const { mode, needsPreview, keepsDoubts } = PLACES[place];
  const confirmations = createDeletionConfirmations<DeletionPlan & { far: Plan }>();
  const doubts = new Set<string>();
  const doubtKey = ({ scope }: Target, segment: string) =>
    JSON.stringify([enginePaths.OSTREL_HOME, scope.key, segment]);
  const request = ({ scope }: Target, ids: string[]) => ({ mode, profile: scope.profile, ids, targetKey: scope.key });

  function assertSettled(target: Target, segments: string[]): void {
    if (!target.current()) throw new Error('session-deletion-scope-changed');
    if (segments.some((id) => doubts.has(doubtKey(target, id)))) throw new Error('session-deletion-result-unknown');
  }

  async function readPlan(target: Target, ids: string[]): Promise<Plan> {
    // Asked first: if the doubtful deletion did happen, the engine would only say that it knows no such session.
    assertSettled(target, ids);
    const plan = await target.preview(ids).catch((error: Error) => {
      const isAway = error.cause instanceof RemoteError && ['unreachable', 'timeout'].includes(error.cause.code);
      throw isAway ? new Error('session-deletion-host-unreachable', { cause: error.cause }) : error;
    });
    assertSettled(target, segmentsOf(plan));
    return plan;
  }

  async function deleteSessions(asked: unknown, profile?: string, token?: string): Promise<SessionDeletionResult> {
    const ids = normalizeDeletionIds(asked);
    if (ids.length === 0) return { requested: 0, deleted: 0 };
    const target = targetOf(profile);
    if (!token && needsPreview) throw new Error('session-deletion-scope-changed');
    const shown = token ? confirmations.takeSessionDeletionConfirmation(token, request(target, ids)) : undefined;
    const plan = shown?.far ?? (await readPlan(target, ids));
    assertSettled(target, segmentsOf(plan));
    if (plan.rows.length > 0) await commit(target, ids, plan, shown?.rows);
    return { requested: ids.length, deleted: new Set(plan.rows.map((row) => row.selected_id)).size };
  }

  async function commit(target: Target, ids: string[], plan: Plan, shown?: SessionDeletionRow[]): Promise<void> {
    const segments = segmentsOf(plan);
    const release = lockSessionContextFolders(target.scope, segments, place);
    const keys = segments.map((id) => doubtKey(target, id));
    try {
      assertSessionDeletionScope(withFolders(target, plan), shown);
      await target.commit(ids, plan);
    } catch (error) {
      // What may have been deleted keeps its folders reserved for as long as the application runs.
      if (!(error as Error).message.endsWith('result-unknown')) release();
      else if (keepsDoubts) for (const key of keys) doubts.add(key);
      throw error;
    }
    try {
      if (target.current()) target.deleted?.(segments);
    } catch (error) {
      console.warn(`[session-deletion] ${place.toUpperCase()} target binding cleanup failed`, error);
    }
    // Not awaited: an engine that works here may keep the store for a while.
    forgetFarSessions(segments, target.scope.profile).catch((error) => {
      console.warn('[session-deletion] what was kept here of it stays', error);
    });
    release();
  }

  return {
    async 'get-session-deletion-ownership'(asked, profile) {
      const [target, ids] = [targetOf(profile), normalizeDeletionIds(asked)];
      if (ids.length === 0) return [];
      return describeSessionDeletion(withFolders(target, await readPlan(target, ids)), ids);
    },
    async 'preview-session-deletion'(asked, profile) {
      const [target, ids] = [targetOf(profile), normalizeDeletionIds(asked)];
      const far = await readPlan(target, ids);
      const rows = withFolders(target, far);
      return confirmations.confirmableSessionDeletion({ ...request(target, ids), rows, current: target.current, far });
    },
    'delete-session': async (id, profile, token) => void (await deleteSessions([id], profile, token)),
    'delete-sessions': deleteSessions,
  } satisfies Handlers<typeof historyChannels>;
}

function withFolders(target: Pick<DeletionTarget<FarPlan>, 'folders'>, plan: FarPlan): SessionDeletionRow[] {
  try {
    const bound = target.folders(segmentsOf(plan));
    return plan.rows.map((row) => ({ ...row, folders: [...(bound.get(row.segment_id) ?? [])].filter(Boolean).sort() }));
  } catch (cause) {
    throw new Error('session-deletion-ownership-unavailable', { cause });
  }
}
