import { delegated, marked } from './markers.ts';

/**
 * Condition on `sessions`: the row stands for a conversation that a user may see.
 *
 * A conversation whose context was compressed is a chain of sessions, of which only the last one is shown. A branch is
 * a conversation of its own; sub-agents' and tools' sessions never are. The condition looks from one row up to the
 * start of its chain, so a query pays only for the rows it looks at.
 */
export function listableSessionSql(alias = 's'): string {
  return `(NOT ${delegated(alias)}
    AND (${alias}.end_reason IS NOT 'compression'
      OR NOT EXISTS (SELECT 1 FROM sessions chain_next WHERE ${continues('chain_next', alias)}))
    AND (${alias}.parent_session_id IS NULL OR EXISTS (
      WITH RECURSIVE chain(parent_id, starts, may_follow) AS (
        SELECT ${alias}.parent_session_id, ${startsConversation(alias)}, ${alias}.source IS NOT 'tool'
        UNION
        SELECT chain_up.parent_session_id, ${startsConversation('chain_up')}, chain_up.source IS NOT 'tool'
        FROM chain JOIN sessions chain_up ON chain_up.id = chain.parent_id
        WHERE NOT chain.starts AND chain.may_follow
          AND chain_up.end_reason = 'compression' AND NOT ${delegated('chain_up')}
          AND (SELECT count(*) FROM sessions chain_child WHERE ${continues('chain_child', 'chain_up')}) = 1)
      SELECT 1 FROM chain WHERE starts)))`;
}

/** The child may be what its parent's conversation went on with. */
const continues = (child: string, parent: string): string =>
  `${child}.parent_session_id = ${parent}.id AND ${child}.source IS NOT 'tool' AND NOT ${delegated(child)}`;

const startsConversation = (alias: string): string =>
  `(${alias}.parent_session_id IS NULL OR ${marked(alias, '_branched_from')} OR EXISTS (
    SELECT 1 FROM sessions chain_fork WHERE chain_fork.id = ${alias}.parent_session_id
      AND chain_fork.end_reason = 'branched' AND ${alias}.started_at >= chain_fork.ended_at))`;
