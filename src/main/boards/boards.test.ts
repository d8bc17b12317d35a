import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { boardHandlers, stopTasksOf } from './index.ts';

const home = mkdtempSync(join(tmpdir(), 'quorvel-boards-'));
afterAll(() => rmSync(home, { recursive: true }));

function engineThat(does: string): void {
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  mkdirSync(join(home, 'ostrel-agent/venv/bin'), { recursive: true });
  writeFileSync(join(home, 'ostrel-agent/venv/bin/python'), `#!/bin/sh\n${does}\n`, { mode: 0o755 });
}

test('an engine that refuses to list its tasks still sends them out', async () => {
  engineThat('case "$*" in *"kanban dispatch --json") echo \'{"started":1}\';; *) exit 2;; esac');
  expect(await boardHandlers.local['kanban-list-tasks']({})).toMatchObject({ success: false });
  expect(await boardHandlers.local['kanban-dispatch-once'](false, 'default')).toMatchObject({
    success: true,
    data: { started: 1 },
  });
});

test('only what a deleted agent is at on the boards of others is blocked', async () => {
  mkdirSync(join(home, 'profiles/sales'), { recursive: true });
  const task = (id: string, assignee: string, status: string) => ({ id, assignee, status });
  const tasks = [task('a', 'sales', 'running'), task('b', 'hr', 'running'), task('c', 'sales', 'ready')];
  engineThat(
    `case "$*" in *"kanban list --json") echo '${JSON.stringify(tasks)}';; *) echo "$@" >> ${home}/told;; esac`,
  );
  await stopTasksOf('sales');
  expect(readFileSync(join(home, 'told'), 'utf8')).toMatch(/^\S+ kanban block -- a\n$/);
});
