import { expect, test } from 'vitest';
import { readLogs } from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { forwardRendererSessionRouteDiagnostic } from './page-warnings.ts';

const home = useTestHome();

test('logs: only the four, and their ends', async () => {
  expect(await readLogs('errors.log')).toEqual({ content: '', path: home.path('logs/errors.log') });
  home.write('logs/agent.log', Array.from({ length: 300 }, (_, line) => `${line}\n`).join(''));
  expect((await readLogs('../../etc/passwd', 3)).content).toBe('298\n299\n');
  const text = 'managed_credential_origin_mismatch';
  await forwardRendererSessionRouteDiagnostic({ level: 'error', text });
  await forwardRendererSessionRouteDiagnostic({ level: 'warning', text });
  expect((await readLogs('agent.log', 3)).content).toMatch(
    /^299\n\S+Z \[warning\] managed_credential_origin_mismatch\n$/,
  );
});
