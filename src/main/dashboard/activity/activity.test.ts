/*
 * Tests the two ways to ask a dashboard server whether it is at work. Over HTTP, a made-up `fetch`
 * gives the answer, and only one that fits the connection and the home in every checked field
 * yields true or false. Over the socket, only addresses that can't be reached are tried. In both,
 * a doubtful answer must reject, because false would mean idle.
 */
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { readDesktopServeActivity } from './over-http.ts';
import { readDashboardActivity } from './over-socket.ts';

/**
 * A string is sent as it stands, which lets a test set the exact length of the body.
 */
const answering = (body: unknown, init?: ResponseInit) =>
  vi.fn<typeof fetch>(async () => new Response(typeof body === 'string' ? body : JSON.stringify(body), init));

describe('a dashboard server', () => {
  const connection = { baseUrl: 'http://127.0.0.1:9000', token: 't', pid: 5 };
  const counts = { active_agents: 0, active_api_runs: 0, process_completions: 0, active_delegations: 0 };
  const idle = {
    contract_version: 1,
    runtime: 'desktop-serve',
    pid: 5,
    profile: 'default',
    profile_home: '/home/x/.quorvel',
    busy: false,
    ...counts,
  };
  // The home is asked for with a slash at its end and answered without one; both must count as the
  // same folder.
  const ask = (body: unknown, init?: ResponseInit, to = connection) =>
    readDesktopServeActivity(to, '/home/x/.quorvel/', answering(body, init));

  // Either sign is enough: with `busy: false`, a single process completion still means work.
  test.each([
    [idle, false],
    [{ ...idle, busy: true }, true],
    [{ ...idle, process_completions: 1 }, true],
  ])('%j', async (answer, active) => expect(await ask(answer)).toBe(active));

  // Each row spoils one field of a good answer. An undefined `busy` is dropped by
  // `JSON.stringify`, so that field is missing altogether.
  test.each([
    ['another contract', { contract_version: 2 }],
    ['another process', { pid: 6 }],
    ['another profile', { profile: 'work' }],
    ['another home', { profile_home: '/home/y/.quorvel' }],
    ['a relative home', { profile_home: 'home/x/.quorvel' }],
    ['no word on being busy', { busy: undefined }],
    ['half an agent', { active_agents: 1.5 }],
    ['less than none', { active_delegations: -1 }],
  ])('%s is no answer', async (_, change) => {
    await expect(ask({ ...idle, ...change })).rejects.toThrow('desktop-activity-unavailable');
  });

  test('a home behind a link is the same home', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'quorvel-activity-'));
    const link = join(folder, 'link');
    symlinkSync(folder, link);
    // The server names the link while the caller names the folder, so comparing the bare strings
    // would fail.
    const answer = answering({ ...idle, profile_home: link });
    expect(await readDesktopServeActivity(connection, folder, answer)).toBe(false);
    rmSync(folder, { recursive: true });
  });

  test('an answer of 64 KiB is read, a larger one not', async () => {
    // Spaces after the JSON keep it valid and bring it to 65,536 bytes, the largest size that is
    // read; one more space is too much.
    const text = JSON.stringify(idle).padEnd(65_536);
    expect(await ask(text)).toBe(false);
    await expect(ask(`${text} `)).rejects.toThrow('desktop-activity-unavailable');
    // The same body with status 203 is refused, though `fetch` counts that status as ok.
    await expect(ask(text, { status: 203 })).rejects.toThrow('desktop-activity-unavailable');
  });

  // A host name, a path, another scheme and a user name each rule an address out before any
  // request, so the token is not sent there.
  test.each(['http://localhost:9000', 'http://127.0.0.1:9000/x', 'https://127.0.0.1:9000', 'http://u@127.0.0.1:9000'])(
    '%s is never asked',
    async (baseUrl) => {
      const fetchAnswer = answering(idle);
      const asked = readDesktopServeActivity({ ...connection, baseUrl }, '/home/x/.quorvel', fetchAnswer);
      await expect(asked).rejects.toThrow('desktop-activity-unavailable');
      expect(fetchAnswer).not.toHaveBeenCalled();
    },
  );
});

// One address is well formed but expected to have no listener, the other is no URL; both must end
// in the same error.
test('a dashboard that nobody reaches is not idle', async () => {
  await expect(readDashboardActivity('ws://127.0.0.1:1/api/ws')).rejects.toThrow('org-activity-unavailable');
  await expect(readDashboardActivity('no address')).rejects.toThrow('org-activity-unavailable');
});
