import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { boardHandlers } from './index.ts';

const home = mkdtempSync(join(tmpdir(), 'quorvel-boards-'));
afterAll(() => rmSync(home, { recursive: true }));

test('an engine that refuses to list its tasks still sends them out', async () => {
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  mkdirSync(join(home, 'ostrel-agent/venv/bin'), { recursive: true });
  const engine = '#!/bin/sh\ncase "$*" in *"kanban dispatch --json") echo \'{"started":1}\';; *) exit 2;; esac\n';
  writeFileSync(join(home, 'ostrel-agent/venv/bin/python'), engine, { mode: 0o755 });
  expect(await boardHandlers.local['kanban-list-tasks']({})).toMatchObject({ success: false });
  expect(await boardHandlers.local['kanban-dispatch-once'](false, 'default')).toMatchObject({
    success: true,
    data: { started: 1 },
  });
});
