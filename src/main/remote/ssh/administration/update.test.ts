import { expect, test, vi } from 'vitest';
import { RemoteError } from '../../failure.ts';
import { createSshUpdateHandlers } from './update.ts';

const python = vi.hoisted(() => vi.fn());
vi.mock('../current.ts', () => ({ sshHost: () => ({ line: { python }, gateways: { runs: async () => true } }) }));

test.each([
  ['before it has begun', 0, 'unexpected'],
  ['while it runs', 1, 'update-unconfirmed'],
])('an update whose line is lost %s', async (_, answers, error) => {
  python.mockRejectedValue(new RemoteError('unreachable', { host: 'far', reason: 'Broken pipe' }));
  if (answers) python.mockResolvedValueOnce(1);
  const { fromPage } = createSshUpdateHandlers(() => () => true)['run-quorvel-update'];
  expect(await fromPage({ send() {} } as never)).toMatchObject({ success: false, error });
});
