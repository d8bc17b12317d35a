/*
 * Runs `skillConnection` through a table of modes, hosts and revisions, where 'now' is the
 * engine's present revision, and expects either the configuration or the refusal.
 */
import { expect, test } from 'vitest';
import type { ConnectionConfig } from '../../shared/engine/connection.ts';
import { skillConnection } from './skill-connection.ts';

const connections = (mode: string, host = 'atlas') => ({
  getConnectionConfig: () => ({ mode, ssh: { host } }) as ConnectionConfig,
  getPublicConnectionConfig: () => ({ identityRevision: 'now' }),
});

test.each([
  ['here, without a revision', connections('local'), undefined, true],
  ['here, with the present one', connections('local'), 'now', true],
  ['here, with a list of another engine', connections('local'), 'before', false],
  ['over SSH, with the present one', connections('ssh'), 'now', true],
  ['over SSH, without one', connections('ssh'), undefined, false],
  ['over SSH, to nowhere', connections('ssh', ''), 'now', false],
  ['an engine behind an address', connections('remote'), 'now', false],
])('changing skills %s', (_, given, revision, allowed) => {
  // Kept as a function, so that the refusal is thrown inside `expect`. The result is compared by
  // content, because `getConnectionConfig` builds a new object at each call.
  const ask = () => skillConnection(given, revision);
  if (allowed) expect(ask()).toEqual(given.getConnectionConfig());
  else expect(ask).toThrow('skill-connection-changed');
});
