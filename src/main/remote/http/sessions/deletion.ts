/*
 * Deletes conversations on the engine in two phases that post to the same path. The preview
 * returns a plan of the session chains that would go; the commit sends the plan's revision back
 * and resolves only if the answer names the same chains. Both answers pass through `parseItems`,
 * which makes them comparable. Callers must commit with the ids of the preview in the same order,
 * because the items are compared as JSON text.
 */
import { fieldsOf } from '../../../../shared/record.ts';
import type { FarPlan } from '../../deletion.ts';
import { RemoteRequestError } from '../../failure.ts';
import { type RemoteRequestConfig, remoteRestService, sessionPath } from '../address.ts';
import { remoteRequestJson } from '../request.ts';
import { trimmed } from '../values.ts';

const PATH = '/api/sessions/deletion';
const REQUEST_BUDGET_MS = 15_000;
const MAX_IDS = 500;
const MAX_ID_CHARS = 512;

/** Refusals of a commit by which the engine says that it deleted nothing. */
const REFUSALS = new Map([
  ['409 session_deletion_scope_changed', 'session-deletion-scope-changed'],
  ['409 session_deletion_scope_unknown', 'session-deletion-scope-changed'],
  ['400 session_deletion_invalid_request', 'session-deletion-not-written'],
]);

interface Chains extends FarPlan {
  items: { id: string; segment_ids: string[] }[];
  conversations: number;
}

export interface RemoteSessionDeletionPlan extends Chains {
  /** The engine's name for what it showed; it refuses a commit once that has changed. */
  revision: string;
}

const unavailable = (cause?: unknown) => new Error('session-deletion-ownership-unavailable', { cause });

/**
 * Used for the ids that are asked for and for the segment ids in the answer, so both obey the same
 * length limit.
 */
const stringId = (id: unknown): id is string => typeof id === 'string' && id.trim() !== '' && id.length <= MAX_ID_CHARS;

export async function previewHttpSessionDeletion(
  config: RemoteRequestConfig,
  ids: string[],
): Promise<RemoteSessionDeletionPlan> {
  if (ids.length === 0 || ids.length > MAX_IDS || !ids.every(stringId)) throw unavailable();
  // One signal spans the preview and the dashboard check below, so together they get 15 seconds,
  // not 15 each.
  const signal = AbortSignal.timeout(REQUEST_BUDGET_MS);
  const body = { phase: 'preview', profile: config.profile, ids };
  const reply = await remoteRequestJson(config, PATH, { method: 'POST', body, signal, onlyReads: true }).catch(
    (error) => {
      // A 405 or a generic 404 means that the route itself is absent. A 404 with another detail
      // ends as unavailable, with its cause kept.
      const isOlderEngine = error instanceof RemoteRequestError && error.routeAbsent;
      throw isOlderEngine ? new Error('session-deletion-upgrade-required') : unavailable(error);
    },
  );
  const { version, committed, revision, items } = fieldsOf(reply);
  if (version !== 1 || committed === false || !trimmed(revision)) throw unavailable();
  const chains = parseItems(items, ids);

  // A dashboard that ignores the profile would delete another one's conversation of the same id.
  if (remoteRestService(config) === 'dashboard') {
    const [first = ''] = ids;
    // A failed read becomes a record without an id, so it stops the deletion just as a foreign
    // profile does.
    const session = fieldsOf(await remoteRequestJson(config, sessionPath(first), { signal }).catch(() => null));
    if (session.id !== first || session.profile !== config.profile) throw unavailable();
  }
  return { ...chains, revision: revision as string };
}

/** Succeeds only on an answer that proves the plan. The request is never sent twice. */
export async function commitHttpSessionDeletion(
  config: RemoteRequestConfig,
  ids: string[],
  plan: RemoteSessionDeletionPlan,
): Promise<void> {
  const body = { phase: 'commit', profile: config.profile, ids, revision: plan.revision };
  const signal = AbortSignal.timeout(REQUEST_BUDGET_MS);
  try {
    const reply = fieldsOf(await remoteRequestJson(config, PATH, { method: 'POST', body, signal }));
    // `deleted_count` is held against chains, not ids: two selected ids of one chain count as 1.
    const isProved =
      reply.version === 1 &&
      reply.committed !== false &&
      reply.deleted_count === plan.conversations &&
      JSON.stringify(parseItems(reply.items, ids).items) === JSON.stringify(plan.items);
    // Thrown inside the `try` on purpose: the `catch` turns it into the unknown result, since the
    // engine may have deleted something by then.
    if (!isProved) throw new Error('the answer is not about the plan');
  } catch (cause) {
    // A 409 with the code `session_deletion_scope_changed` finds its entry here. Without a
    // rejection code the key ends in "undefined" and matches nothing, so timeouts and bare errors
    // are reported as unknown, not as refused.
    const refusal = cause instanceof RemoteRequestError && REFUSALS.get(`${cause.statusCode} ${cause.rejectionCode}`);
    throw new Error(refusal || 'session-deletion-result-unknown', { cause });
  }
}

/** One item for each id, in their order; several ids may name the same chain, but no two chains share a session. */
function parseItems(value: unknown, ids: readonly string[]): Chains {
  if (!Array.isArray(value) || value.length !== ids.length) throw unavailable();
  const chainOf = new Map<string, string>();
  const rows: FarPlan['rows'] = [];
  const items = ids.map((id, at) => {
    const { id: answered, segment_ids } = fieldsOf(value[at]);
    if (answered !== id || !Array.isArray(segment_ids) || !segment_ids.every(stringId)) throw unavailable();
    if (!segment_ids.includes(id) || new Set(segment_ids).size !== segment_ids.length) throw unavailable();
    const chain = JSON.stringify(segment_ids);
    // For ids a, b, c answered with [a,b], [a,b], [c], the rows are a–a, a–b and c–c, and
    // `conversations` is 2. Had b been answered with [b,a], the text of its chain would differ
    // from the one noted for b, and the whole answer would be refused.
    for (const segment_id of segment_ids) {
      if ((chainOf.get(segment_id) ?? chain) !== chain) throw unavailable();
      if (!chainOf.has(segment_id)) rows.push({ selected_id: id, segment_id });
      chainOf.set(segment_id, chain);
    }
    return { id, segment_ids };
  });
  return { items, rows, conversations: new Set(chainOf.values()).size };
}
