import type { SessionListScope } from '../../../shared/history/sessions.ts';
import { sessionSearchScopeSql } from './search-scope.ts';

const INITIATOR = `ifnull(s.initiator_kind, '')`;

/** `matchesSessionListScope` as a condition on the sessions alias `s`, which has the column `initiator_kind`. */
export function sessionListScopeSql(scope: SessionListScope | undefined): string {
  const group = (name: string) => sessionSearchScopeSql(name, 's.initiator_kind');
  switch (scope) {
    case undefined:
      return '1';
    case 'desktop_user':
    case 'automation':
      return `${INITIATOR} = '${scope}'`;
    case 'sidebar':
      return `(${INITIATOR} = 'desktop_user' OR (s.source = 'desktop' AND ${INITIATOR} = ''))`;
    case 'history':
      return `(${group('scheduled')} OR ${group('channels')}
        OR (NOT ${group('other')} AND (s.source = 'desktop' OR ${INITIATOR} = 'desktop_user')))`;
    case 'scheduled':
    case 'channels':
    case 'other':
      return group(scope);
    default:
      return '0';
  }
}
