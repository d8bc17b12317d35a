/*
 * Tries the engine commands against an engine installed into a temporary home: signing in to a
 * provider, exporting a conversation, joining exported parts and looking up a reasoning override.
 * The tests share that home, and what one writes there stays for the next. The last test makes
 * `work` the active profile, so it has to come after the export that names no profile, which would
 * otherwise look there.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { startEngine } from '../../../peers/engine/chat.ts';
import { installEngine } from '../../../scripts/engine-payload.ts';
import { engineCommandHandlers } from './index.ts';
import { joinExports } from './join-exports.ts';
import { createProviderSignIn, detectDeviceCode } from './provider-sign-in.ts';
import { buildSessionExportArgs, exportSession } from './session-export.ts';

const home = mkdtempSync(join(tmpdir(), 'quorvel-commands-'));

beforeAll(async () => {
  // The imports have run before these are set, so the tests rely on paths being looked up at the
  // time of a call.
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  await installEngine(home);
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

describe('signing in to a provider', () => {
  test('shows where and with what code, one at a time, and can be given up', async () => {
    const { runOstrelAuthLogin, cancelOstrelAuthLogin } = createProviderSignIn();
    expect(cancelOstrelAuthLogin()).toBe(false);
    let output = '';
    // Not awaited: the call runs up to its first await and so has already taken the only place
    // when the next one asks.
    const signedIn = runOstrelAuthLogin('qwen-oauth', (text) => {
      output += text;
    });
    expect(await runOstrelAuthLogin('minimax-oauth', () => {})).toMatchObject({
      error: 'Another sign-in is already in progress.',
    });
    // Until address and code are complete the url is undefined, `toMatch` throws, and `waitFor`
    // tries again.
    await vi.waitFor(() => expect(detectDeviceCode(output)?.url).toMatch(/^https:/), { interval: 10 });
    expect(cancelOstrelAuthLogin()).toBe(true);
    expect(await signedIn).toEqual({ success: false, error: 'Sign-in cancelled.' });
    expect(cancelOstrelAuthLogin()).toBe(false);
  });

  test('ends with the command, whatever it has opened', async () => {
    const installHome = join(home, 'other');
    mkdirSync(join(installHome, 'ostrel-agent/venv/bin'), { recursive: true });
    // Takes the place of Python: it leaves a `sleep` behind that holds the output open, prints its
    // pid and exits with 0. `close` would come only after 60 seconds, so the sign-in has to end by
    // its 300 ms timer after `exit`.
    const browser = '#!/bin/sh\nsleep 60 &\necho $!\n';
    writeFileSync(join(installHome, 'ostrel-agent/venv/bin/python'), browser, { mode: 0o755 });
    vi.stubEnv('QUORVEL_INSTALL_HOME', installHome);
    let pid = '';
    const signedIn = createProviderSignIn().runOstrelAuthLogin('qwen-oauth', (text) => {
      pid += text;
    });
    expect(await signedIn).toEqual({ success: true });
    // Throws when the pid is gone, so it also shows that the `sleep` outlived the sign-in.
    process.kill(Number(pid));
    vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  });

  test('only providers that the engine can sign in to', async () => {
    const error = 'Unsupported OAuth provider: openai';
    expect(await createProviderSignIn().runOstrelAuthLogin('openai', () => {})).toEqual({ success: false, error });
  });

  test('the code counts once address and code are both there', () => {
    const address = 'Open this URL in your browser:\r\n  https://x.example/device\n\n';
    expect(detectDeviceCode(`${address}Enter this code:`)).toBeUndefined();
    // No whitespace follows `AB-` yet, so more of the code may still come; the newline in the next
    // case closes it.
    expect(detectDeviceCode(`${address}Enter this code:\n  AB-`)).toBeUndefined();
    expect(detectDeviceCode(`${address}Enter this code:\n  AB-12\n`)).toEqual({
      url: 'https://x.example/device',
      code: 'AB-12',
    });
  });
});

describe('exporting a conversation', () => {
  test('without credentials, and as Markdown unless another known format is asked for', () => {
    // The id is trimmed to `s`, and `exe` is not a known format, so `md` takes its place.
    const words = buildSessionExportArgs({ sessionId: ' s ', outputDir: '/o', format: 'exe' });
    expect(words?.join(' ')).toBe('sessions export --session-id s --format md --redact --output /o');
  });

  test('writes a file, or says why not', async () => {
    expect(await exportSession({ sessionId: ' ', outputDir: home })).toMatchObject({
      error: 'session-export-bad-request',
    });
    const engine = await startEngine(home);
    const chat = await engine.chat();
    const { session_id, stored_session_id } = await chat.request('session.create', { source: 'desktop' });
    await chat.request('prompt.submit', { session_id, text: 'Hello' });
    await chat.next('message.complete');
    await engine.stop();

    const outputDir = join(home, 'exports');
    expect(await exportSession({ sessionId: `${stored_session_id}`, outputDir })).toEqual({ ok: true });
    expect(existsSync(outputDir) && readdirSync(outputDir)).toHaveLength(1);
    expect(await exportSession({ sessionId: 'nobody', outputDir })).toMatchObject({ ok: false, error: /./ });
  });

  test('of any agent, with what was said before a compression, and a turn that went on through it once', async () => {
    mkdirSync(join(home, 'profiles/team'), { recursive: true });
    const engine = await startEngine(home, { OSTREL_PROFILE: 'team' });
    const chat = await engine.chat();
    const { session_id, stored_session_id } = await chat.request('session.create', { source: 'desktop' });
    // The third prompt compresses the conversation within its own turn, so that turn stands at the
    // end of the earlier part and again in the later one. The export has to show it once.
    for (const text of ['Quokka', 'Again', '!compact now', 'Wombat']) {
      await chat.request('prompt.submit', { session_id, text });
      await chat.next('message.complete');
    }
    await engine.stop();

    const outputDir = join(home, 'team-exports');
    mkdirSync(join(home, 'elsewhere'));
    // The folder asked for is a link, and the file has to land in what it points to.
    symlinkSync(join(home, 'elsewhere'), outputDir);
    expect(await exportSession({ sessionId: `${stored_session_id}`, outputDir, profile: 'team' })).toEqual({
      ok: true,
    });
    const [file = ''] = readdirSync(outputDir);
    const said = readFileSync(join(outputDir, file), 'utf8').matchAll(/^## user\n\n(.+)/gm);
    // The summary that opens the later part is stored as a user message too; its wording is
    // replaced by one fixed word.
    const prompts = [...said].map(([, text = '']) => text.replace(/^\[CONTEXT.*/, 'summary'));
    expect(prompts).toEqual(['Quokka', 'Again', 'summary', '!compact now', 'Wombat']);
  });

  // Columns: name, earlier part, whether its last turn went along, later part, joined text. In the
  // third row the longest shared end, `A: go`, begins at 6, so the earlier part is cut to `A: hi`.
  // In the fourth it begins at 4 and the first prompt `hi` stands at 7, behind it, so the earlier
  // part is dropped whole. In the first, `hi` at 3 stands before the shared `B: ok` at 6, so
  // everything stays.
  test.each([
    ['one session each', 'A: hi\nB: ok\n', false, 'A: go\nB: ok\n', 'A: hi\nB: ok\nA: go\nB: ok\n'],
    [
      'one session each, though one thing was said in both',
      'A: hi\nB: ok, a long answer\n',
      false,
      'A: sum\nB: ok, a long answer\n',
      'A: hi\nB: ok, a long answer\nA: sum\nB: ok, a long answer\n',
    ],
    [
      'a turn that went along',
      'A: hi\nA: go\nB: ok\n',
      true,
      'A: sum\nA: go\nB: ok\n',
      'A: hi\nA: sum\nA: go\nB: ok\n',
    ],
    [
      'the whole conversation',
      '# 1\nA: hi\nB: ok\n',
      false,
      '# 2\nA: hi\nB: ok\nA: go\n',
      '# 2\nA: hi\nB: ok\nA: go\n',
    ],
  ])('from an engine that gives %s', (_, first, lastTurnWentAlong, last, whole) => {
    const parts = [
      { text: first, lastTurnWentAlong, firstPrompt: 'hi' },
      { text: last, lastTurnWentAlong: false, firstPrompt: 'go' },
    ];
    expect(joinExports(parts)).toBe(whole);
  });
});

test('how hard a model thinks, in the active profile when none is named', () => {
  const agent = { reasoning_overrides: { m: 'low' } };
  mkdirSync(join(home, 'profiles/work'), { recursive: true });
  // JSON is valid YAML too, so no YAML writer is needed.
  writeFileSync(join(home, 'profiles/work/config.yaml'), JSON.stringify({ agent }));
  writeFileSync(join(home, 'active_profile'), 'work');
  const level = (of: { model: string; profile?: string }) => engineCommandHandlers['get-reasoning-override'](of);
  // Without a profile `work` answers with `low`; `default` has no override for `m`; an empty model
  // gives null before any file is read.
  expect([level({ model: 'm' }), level({ model: 'm', profile: 'default' }), level({ model: '' })]).toEqual([
    'low',
    null,
    null,
  ]);
});
