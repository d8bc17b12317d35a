import { expect, test } from 'vitest';
import { matchesSessionListScope, type SessionListScope, type SessionOrigin, sessionSourceGroup } from './sessions.ts';

const origin = (
  source: string,
  initiatorKind: SessionOrigin['initiatorKind'] = null,
  unknown = false,
): SessionOrigin => ({
  source,
  initiatorKind,
  ...(unknown && { unrecognizedInitiator: true }),
});
const scopes: SessionListScope[] = [
  'sidebar',
  'history',
  'desktop_user',
  'automation',
  'scheduled',
  'channels',
  'other',
];

test.each<[SessionOrigin, string, string]>([
  [origin('desktop'), 'desktop', 'sidebar history'],
  [origin('desktop', 'desktop_user'), 'desktop', 'sidebar history desktop_user'],
  [origin('desktop', null, true), 'desktop', 'history'],
  [origin('desktop', 'automation'), 'scheduled', 'history automation scheduled'],
  [origin('cron'), 'scheduled', 'history scheduled'],
  [origin('slack'), 'channels', 'history channels'],
  [origin('tui', 'desktop_user'), 'other', 'sidebar desktop_user other'],
  [origin('something'), 'unknown', ''],
])('%o is %s', (row, group, shownIn) => {
  expect(sessionSourceGroup(row)).toBe(group);
  expect(scopes.filter((scope) => matchesSessionListScope(row, scope)).join(' ')).toBe(shownIn);
  expect(matchesSessionListScope(row, 'new' as SessionListScope)).toBe(false);
});
