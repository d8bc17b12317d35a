/*
 * Runs the session handlers against a scripted engine to check that a claimed conversation counts
 * as the desktop's and that the claim moves on when the engine gives the conversation a new id.
 * `connect` writes the connection to a temporary home, and each `page()` builds new snapshots and
 * handlers, so a claim can outlive a call only on disk.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type Answer, reply, scriptedEngine } from '../../server.fixture.ts';
import { httpClaimSessionForDesktop } from './begun-here.ts';
import { createSessionHandlers } from './handlers.ts';
import { createRemoteSnapshots } from './snapshots.ts';

/** An engine that files every conversation under its API server, connected with the chat transport that `via` names. */
async function connect(answer: Answer) {
  const home = mkdtempSync(join(tmpdir(), 'begun-'));
  vi.stubEnv('OSTREL_HOME', home);
  // Registered before the engine is set up, so the folder and the variable are cleared even if
  // `scriptedEngine` throws.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  const { config, asked } = await scriptedEngine(answer);
  const via = (remoteChatTransport: string, remoteUrl = config.remoteUrl) =>
    writeFileSync(
      join(home, 'desktop.json'),
      JSON.stringify({ connectionMode: 'remote', remoteUrl, remoteApiKey: config.apiKey, remoteChatTransport }),
    );
  via('legacy');
  /** As after a restart: nothing is remembered but in files. */
  const page = () => createSessionHandlers(createRemoteSnapshots(), () => () => true);
  const sidebar = async () => (await page()['sync-session-cache']('default', 'sidebar')).map(({ id }) => id);
  return { page, sidebar, via, asked };
}

const row = (id: string) => ({ id, source: 'api_server', started_at: 1, title: id });

test('a conversation that began here stands among the desktop’s, whichever way chats take; others don’t', async () => {
  const { page, sidebar, via } = await connect(({ url }) => {
    if (url.pathname.endsWith('/search')) return { results: ['mine', 'theirs'].map(row) };
    if (url.pathname !== '/api/sessions') return row(String(url.pathname.split('/').at(-1)));
    return { sessions: ['mine', 'theirs'].map(row), total: 2 };
  });
  // Both rows still have the source `api_server`, which the sidebar scope leaves out.
  expect(await sidebar()).toEqual([]);
  await httpClaimSessionForDesktop('mine', 'default');
  expect(await sidebar()).toEqual(['mine']);
  expect(await page()['list-cached-sessions'](9, 0, 'default', 'other')).toMatchObject([{ id: 'theirs' }]);
  expect(await page()['search-sessions']('e', 9, 'default', 'other')).toMatchObject([{ sessionId: 'theirs' }]);
  // Without a scope nothing is hidden, so both hits come back and only the claimed one has its
  // source replaced.
  expect(await page()['search-sessions']('e', 9, 'default', undefined)).toMatchObject([
    { source: 'desktop' },
    { source: 'api_server' },
  ]);
  via('auto');
  expect(await sidebar()).toEqual(['mine']);
});

test('it keeps its place after a compression, also when the engine had not stored it at first', async () => {
  let listed: string[] = [];
  const { sidebar, asked } = await connect((it, response) => {
    const { pathname } = it.url;
    if (pathname === '/api/sessions') return { sessions: listed.map(row), total: listed.length };
    if (listed.length === 0) return reply(404, { detail: 'Session not found' })(it, response);
    return { session_id: pathname.includes('first') ? 'second' : pathname.split('/').at(-2) };
  });
  await httpClaimSessionForDesktop('first', 'default');
  // The 404 puts `first` at rest in this page's follower only. The claim stays on disk, and the
  // next `page()` starts with an empty memory.
  expect(await sidebar()).toEqual([]);
  listed = ['first'];
  expect(await sidebar()).toEqual(['first']);
  listed = ['second'];
  // One sync is enough: the follower swaps `first` for `second` before the rows are claimed.
  expect(await sidebar()).toEqual(['second']);
  asked.length = 0;
  await sidebar();
  // A claim on `first` left behind would show here as a further request for its latest descendant.
  expect(asked.map(({ url }) => url.pathname)).toEqual(['/api/sessions']);
});
