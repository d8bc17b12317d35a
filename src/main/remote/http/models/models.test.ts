/*
 * Checks how a remote engine's models are read and how its default is changed, mostly against a
 * scripted engine that has no library. That engine starts with `old` as its default and turns to
 * `new` only after a set request, as late as a test wants. The requests it records in `asked` show
 * what was sent and, just as important, what was not. One test uses a temporary home, because the
 * code under test looks up its own connection there.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MANAGED_CAPABILITY_SET } from '../../../../shared/models/managed-route.ts';
import { createDefaultModelHandlers } from '../../model-change.ts';
import { reply, scriptedEngine } from '../../server.fixture.ts';
import { httpDefaultModel } from './handlers.ts';
import { remoteAddModel, remoteListModels } from './library.ts';
import { remoteGetModelConfig, remoteSetModelConfig } from './route.ts';
import { normalizeRemoteSavedModel } from './rows.ts';

const wanted = { provider: 'zai', model: 'new', baseUrl: '' };

// The second column holds the fields to expect, or undefined for a row that must be dropped. The
// first case has index 3 and no id or name, so its id is made up and its name is what follows the
// slash. Two spellings of the API mode may stand together only if they agree once trimmed.
test.each([
  [{}, { id: 'remote:library:p:3:a/m', name: 'm', createdAt: 0 }],
  [{ baseUrl: '', base_url: 'http://x' }, { baseUrl: '' }],
  [{ supportsVision: null, supports_vision: true }, { supportsVision: true }],
  [{ api_mode: 'chat_completions', apiMode: ' chat_completions ' }, { apiMode: 'chat_completions' }],
  [{ api_mode: 'chat_completions', apiMode: 'codex_responses' }, undefined],
  [{ model: ' ' }, undefined],
])('a library row with %o', (more, read) => {
  const row = normalizeRemoteSavedModel({ provider: 'p', model: 'a/m', ...more }, 3);
  // `read &&` lets undefined through as it is; otherwise only the fields named in the table are
  // compared.
  expect(row).toEqual(read && expect.objectContaining(read));
});

/** One without a library, which shows a new default only at the read that `late` says. */
function stockEngine({ late = 0, confirms = true, capabilities = {} } = {}) {
  // Adding one to minus infinity changes nothing, so before a set request no number of reads can
  // bring the new default.
  let [model, reads] = ['old', Number.NEGATIVE_INFINITY];
  return scriptedEngine((asked, response) => {
    const { pathname } = asked.url;
    if (pathname === '/v1/runtime/capabilities') return capabilities;
    if (pathname === '/api/model/set') {
      // Counting starts here. With `late` at 2 the reads see 0, 1 and 2, so the third one is the
      // first to show `new`.
      reads = 0;
      return confirms ? { api_mode: 'chat_completions' } : {};
    }
    // This covers the library route too, which sends the code under test to the options.
    if (pathname !== '/api/model/options') return reply(404, { detail: 'Not Found' })(asked, response);
    if (reads++ >= late) model = 'new';
    const providers = [
      { slug: 'zai', models: ['old', 'new'] },
      { slug: 'keyless', models: ['x'], authenticated: false },
    ];
    return { provider: 'zai', model, api_mode: 'chat_completions', providers };
  });
}

test('without a library the options are listed, and the API server changes nothing', async () => {
  const { config, asked } = await stockEngine();
  // Under `auto` the REST service is the API server, which refuses changes to models.
  const api = { ...config, remoteChatTransport: 'auto' } as const;
  await expect(remoteAddModel(api, wanted)).rejects.toThrow('does not support model mutations');
  await expect(remoteSetModelConfig(api, wanted)).rejects.toThrow('does not support model mutations');
  expect(asked).toEqual([]);
  // The default `old` is also among the offered models but is listed once, and `x` is left out
  // because its provider isn't authenticated.
  expect((await remoteListModels(api)).map(({ model }) => model)).toEqual(['old', 'new']);
});

test('on the legacy road a new default is refused, not kept on this computer', async () => {
  const { config, asked } = await stockEngine();
  const home = mkdtempSync(join(tmpdir(), 'default-'));
  vi.stubEnv('OSTREL_HOME', home);
  // Registered before the assertions, so that the environment and the directory are restored even
  // when one fails.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  const connection = { connectionMode: 'remote', remoteUrl: config.remoteUrl, remoteChatTransport: 'legacy' };
  writeFileSync(join(home, 'desktop.json'), JSON.stringify(connection));
  await expect(httpDefaultModel.write(wanted, 'default', () => {})).rejects.toThrow('chat transport to “Dashboard”');
  // Neither a local file nor a request: the refusal comes before both.
  expect([existsSync(join(home, 'config.yaml')), asked]).toEqual([false, []]);
});

test('a default that shows late is confirmed, in the API mode that the engine chose', async () => {
  const { config } = await stockEngine({ late: 2 });
  const sent: string[] = [];
  // Reader and writer are bound to the scripted engine directly, so no connection has to be laid
  // down in a home. The captured context always says that it is still current.
  const handlers = createDefaultModelHandlers(
    { read: () => remoteGetModelConfig(config), write: (route) => remoteSetModelConfig(config, route) },
    { send: (channel, ..._payload) => sent.push(channel) > 0, captureContext: () => () => true },
  );
  // No mode is asked for, and the earlier default was another model, so the mode has to come from
  // the engine's reply to the set request.
  const outcome = await handlers['set-model-config-detailed']('zai', 'new', '', 'default', undefined);
  expect(outcome).toMatchObject({ ok: true, authoritativeConfig: { model: 'new', apiMode: 'chat_completions' } });
  expect(sent).toEqual(['chat-readiness-invalidated', 'model-library-changed']);
});

// In the first case no source names a mode. In the second about twenty reads fit into the time for
// reading back, far fewer than 1000, so the old default is still active at the end.
test.each([
  [{ confirms: false }, 'did not confirm api_mode for zai/new'],
  [{ late: 1000 }, 'did not switch to zai/new; active model is zai/old'],
])('no proof, no success: %o', async (faults, words) => {
  await expect(remoteSetModelConfig((await stockEngine(faults)).config, wanted)).rejects.toThrow(words);
});

// The first case meets every condition. The others fail on one each: a level that is too low, and
// a slot list without `zai`.
test.each([
  [6, MANAGED_CAPABILITY_SET, true],
  [5, MANAGED_CAPABILITY_SET, false],
  [6, { ...MANAGED_CAPABILITY_SET, slots: ['deepseek'] }, false],
])('a managed route at level %i with %o', async (desktop_contract, managed, isSent) => {
  const { config, asked } = await stockEngine({ capabilities: { desktop_contract, managed } });
  const outcome = await remoteSetModelConfig(config, wanted, 'zai').catch((error) => error.code);
  // Success resolves to true, so `isSent ||` gives either that or the code of the refusal.
  expect(outcome).toBe(isSent || 'managed-runtime-owner-unavailable');
  // No POST in the refused cases proves that the check comes before the write.
  expect(asked.some(({ method }) => method === 'POST')).toBe(isSent);
});
