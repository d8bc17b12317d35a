/*
 * Checks the feed filter alone against a fixed clock, then a whole poll against a local HTTP
 * server that plays both mirrors. The poll reads its mirrors from a file in a temporary folder and
 * hands notices to a fake window whose send is a spy.
 */
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { activeAnnouncements } from './feed.ts';
import { createAnnouncements } from './index.ts';

const NOW = '2026-05-01T10:00:00Z';

// The third column lists just the fields that matter to the row; undefined means that the entry
// must be dropped.
test.each<[string, object, object | undefined]>([
  ['a blank text', { text: ' ' }, undefined],
  ['not begun', { starts_at: '2026-05-02T00:00:00Z' }, undefined],
  ['ending right now', { expires_at: NOW }, undefined],
  ['a start that is no time', { starts_at: 'soon' }, { level: 'info' }],
  ['a level in capitals', { level: 'WARNING' }, { level: 'warning' }],
  ['a level that is no text', { level: { toString: 1 } }, { level: 'info' }],
  ['a long text', { text: 'x'.repeat(600) }, { text: 'x'.repeat(500) }],
])('an entry with %s', (_, entry, shown) => {
  // The null goes first to show that a malformed entry doesn't cost the one after it.
  const announcements = [null, { id: 'a', text: 'Hello', ...entry }];
  expect(activeAnnouncements({ announcements }, Date.parse(NOW))).toMatchObject(shown ? [shown] : []);
});

// The second body is valid JSON of 3,000,004 characters, so a syntax check alone would accept it
// and the second mirror would never be asked.
test.each([
  ['no JSON', '<html>'],
  ['megabytes of it', `[${'{},'.repeat(1e6)}{}]`],
])('the second mirror answers when the first sends %s, and a notice is shown once', async (_, first) => {
  const feed = JSON.stringify({ announcements: [{ id: 'a', text: 'Hello' }] });
  const server = createServer(({ url }, response) => response.end(url === '/two/announcements.json' ? feed : first));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const resources = await mkdtemp(join(tmpdir(), 'quorvel-notices-'));
  onTestFinished(() => rm(resources, { recursive: true }).finally(() => server.close()));
  // One mirror ends in a slash, yet the server knows only the path with single slashes, so the
  // doubled slash must be gone before the request.
  const mirrors = ['one', 'two/'].map((name) => `http://127.0.0.1:${(server.address() as AddressInfo).port}/${name}`);
  await writeFile(join(resources, 'engine-release.json'), JSON.stringify({ mirrors }));
  const send = vi.fn(() => true);
  const { pollOnce } = createAnnouncements({ resources, getMainWindow: () => ({ closed: false, send }) });
  await pollOnce();
  await pollOnce();
  expect(send.mock.calls).toEqual([['announcement-show', { id: 'a', text: 'Hello', level: 'info' }]]);
});
