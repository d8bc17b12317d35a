import { SESSION_CHANNEL_SOURCES, SESSION_TERMINAL_SOURCES } from '../../../shared/history/sessions.ts';

/**
 * Condition on the sessions alias `s` for a search scope; anything else selects all sessions.
 * `initiator` is the expression for the initiator kind, "NULL" where the store has none.
 */
export function sessionSearchScopeSql(scope: unknown, initiator: string): string {
  switch (scope) {
    case 'scheduled':
      return `(s.source = 'cron' OR ifnull(${initiator}, '') = 'automation')`;
    case 'channels':
      return from(SESSION_CHANNEL_SOURCES, initiator);
    case 'other':
      return from(SESSION_TERMINAL_SOURCES, initiator);
    default:
      return '1';
  }
}

const from = (sources: readonly string[], initiator: string): string =>
  `(ifnull(${initiator}, '') <> 'automation' AND s.source IN (${sources.map((source) => `'${source}'`).join(', ')}))`;
