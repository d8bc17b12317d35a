/*
 * Checks when a running server can still take a chat's route. Each test takes one snapshot with
 * `findAtStart`, changes a saved file or the desktop's proxy, and has `servesRoute` compare it
 * with a later snapshot. The order matters, because a snapshot keeps what it found when it was
 * taken.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import {
  addCommandSecrets,
  environmentFinisher,
  findDesktopProxiesWith,
  loadCommandSecrets,
} from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { findAtStart, servesRoute } from './route-needs.ts';

const home = useTestHome();

beforeEach(() => {
  for (const name of ['http_proxy', 'https_proxy', 'all_proxy', 'no_proxy'])
    for (const spelling of [name, name.toUpperCase()]) vi.stubEnv(spelling, '');
});

async function useDesktopProxy(route: string): Promise<void> {
  findDesktopProxiesWith(async () => ({ http: route, https: route, except: ['10.0.0.0/8'] }));
  await environmentFinisher();
}

test('a company’s own server that was only just saved gets no request through the proxy', async () => {
  await useDesktopProxy('PROXY proxy.example:8080');
  // The wanted snapshot is taken at each call, so it sees the models saved after `found`.
  const serves = (baseUrl: string) =>
    servesRoute(found, findAtStart('default', {}), 'default', { provider: 'custom', baseUrl });
  const found = findAtStart('default', {});
  home.write('models.json', '[{"baseUrl":"http://10.1.2.3:8000/v1"},{"baseUrl":"https://api.example/v1"}]');
  expect([serves('http://10.1.2.3:8000/v1'), serves('https://api.example/v1')]).toEqual([false, true]);
});

test.each(['DIRECT', 'PROXY other.example:8080'])('no chat begins through a proxy that has become %s', async (now) => {
  home.write('models.json', '[{"baseUrl":"http://10.1.2.3:8000/v1"}]');
  await useDesktopProxy('PROXY proxy.example:8080');
  const found = findAtStart('default', {});
  await useDesktopProxy(now);
  const serves = (route: object) => servesRoute(found, findAtStart('default', {}), 'default', route);
  const routes = [
    { baseUrl: 'https://api.example/v1' },
    { provider: 'deepseek' },
    { baseUrl: 'http://10.1.2.3:8000/v1' },
  ];
  // The saved server is direct in both snapshots, so its proxy compares as empty on either side.
  expect(routes.map(serves)).toEqual([false, false, true]);
});

test('a command that prints another value each time keeps no chat from the server at work; another key in .env does', async () => {
  home.write('config.yaml', JSON.stringify({ secrets: { command: ['sh', '-c', 'echo GROQ_API_KEY=$(date +%N)'] } }));
  const route = { provider: 'groq', baseUrl: 'https://api.groq.com/openai/v1' };
  async function find() {
    await loadCommandSecrets('default', 0);
    const env = {};
    addCommandSecrets(env, 'default');
    return findAtStart('default', env);
  }
  const found = await find();
  // Both values came from the command, so each is compared as the word `printed`.
  expect(servesRoute(found, await find(), 'default', route)).toBe(true);
  home.write('.env', 'GROQ_API_KEY=by-hand');
  expect(servesRoute(found, await find(), 'default', route)).toBe(false);
});
