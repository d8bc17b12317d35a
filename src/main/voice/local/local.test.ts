/*
 * Runs the preparation and the recogniser as real Python processes in an engine installed once
 * into a temporary home, and speech output against a small HTTP server. The tests share that home
 * and change it as they go: one removes the installation marker, later ones overwrite the scripts.
 * Their order therefore matters, and the test that needs the genuine recogniser has to come first.
 */
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { canSpeak, recording } from '../../../../peers/speech/recordings.ts';
import { installEngine } from '../../../../scripts/engine-payload.ts';
import { assertSttAudioRequestFits } from '../../../shared/voice/local-speech.ts';
import { pidIsAlive } from '../../processes/index.ts';
import { preparationScript, recognitionScript } from './components.ts';
import { createSpeechPreparation } from './preparation.ts';
import { recognizeLocalAudio } from './recognition.ts';
import { speakText, supportsSpeechOutput } from './speech-output.ts';

const home = mkdtempSync(join(tmpdir(), 'voice-'));
const preparation = (platformKey = 'linux-x64', online = true) =>
  createSpeechPreparation({ platformKey, isOnline: () => online });
/**
 * Keeps the expected warnings out of the output and lets a test check their words.
 */
const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});

beforeAll(async () => {
  vi.stubEnv('OSTREL_HOME', home);
  await installEngine(home);
});
afterAll(() => rmSync(home, { recursive: true }));

test.skipIf(!canSpeak)(
  'the recogniser of an offline installation hears a recording that is longer than its model takes',
  async () => {
    // Offline, the installation marker isn't consulted; null means that the Python, the script and
    // the model files are all there.
    expect(await preparation('linux-x64', false).localSpeechReadiness()).toBeNull();
    const audio = recording('What is on my list?', 26, '停', 1, '停');
    expect(await recognizeLocalAudio(audio, '.wav')).toBe('What is on my list?停 停');
    await expect(recognizeLocalAudio(new Uint8Array(9), '.webm')).rejects.toThrow('failed');
  },
);

test('readiness follows the preparation', async () => {
  // Without the marker nothing counts as installed before, so a fresh preparation says
  // "preparing". The unsupported platform is told before the disk is looked at.
  rmSync(join(home, '.voice-components'), { recursive: true });
  const { prepareLocalSpeech, localSpeechReadiness } = preparation();
  expect([await localSpeechReadiness(), await preparation('win32-arm64').localSpeechReadiness()]).toEqual([
    'preparing',
    'unsupported',
  ]);
  // The preparation's environment is built from process.env, so the child process sees this value
  // too.
  vi.stubEnv('OSTREL_STANDIN', 'speech-fails');
  prepareLocalSpeech();
  await expect.poll(localSpeechReadiness).toBe('downloadFailed');
  expect(warned).toHaveBeenCalledWith('[sensevoice] preparation failed', 'download', '503');
  vi.stubEnv('OSTREL_STANDIN', '');
  // A failure doesn't block another try: the ended child was let go, and the outcome goes back to
  // pending.
  prepareLocalSpeech();
  await expect.poll(localSpeechReadiness).toBeNull();
});

test('a cancelled preparation takes along what it started', async () => {
  const noted = join(home, 'pid');
  // This script starts a process of its own and notes its pid, so the test can see whether a
  // grandchild dies as well.
  writeFileSync(
    preparationScript(),
    `import subprocess\nchild = subprocess.Popen(["sleep", "60"])\nprint(child.pid, file=open("${noted}", "w"), flush=True)\nchild.wait()`,
  );
  const { prepareLocalSpeech, cancelLocalSpeechPreparation } = preparation();
  prepareLocalSpeech();
  // The line break shows that the number was written completely; until the file exists the read
  // throws and is tried again.
  await expect.poll(() => readFileSync(noted, 'utf8')).toMatch(/\d\n/);
  await cancelLocalSpeechPreparation();
  // Polled, since the cancellation sends the signal but doesn't wait for the processes to end.
  await expect.poll(() => pidIsAlive(Number(readFileSync(noted, 'utf8')))).toBe(false);
});

test('the recogniser gets nothing of the user’s environment, and leaves nothing behind', async () => {
  vi.stubEnv('OPENAI_API_KEY', 'sk-secret');
  // Takes the recogniser's place and writes its environment as the transcript, whose path is the
  // second argument after the recording's.
  writeFileSync(
    recognitionScript(),
    'import json, os, sys\nopen(sys.argv[2], "w").write(json.dumps(dict(os.environ)))',
  );
  const seen = JSON.parse(await recognizeLocalAudio(new Uint8Array(1), '.wav'));
  // HOME was the scratch folder, which is removed before the promise settles, so it no longer
  // exists here.
  expect([seen.OPENAI_API_KEY, seen.PATH, seen.HF_HUB_OFFLINE, existsSync(seen.HOME)]).toEqual([
    undefined,
    undefined,
    '1',
    false,
  ]);
});

// Exit code 3 is the agreed sign for "missing". The printed line has 65,537 characters with its
// line break, one more than the buffer takes, and the sleeper is killed after 200 ms.
test.each([
  ['raise SystemExit(3)', 'missing', 60_000],
  ['print("x" * 65536)', 'failed', 60_000],
  ['import time; time.sleep(60)', 'failed', 200],
])('a recogniser that does `%s` is told as %s', async (script, code, limit) => {
  writeFileSync(recognitionScript(), script);
  await expect(recognizeLocalAudio(new Uint8Array(1), '.wav', limit)).rejects.toThrow(code);
});

test('a recording is refused from the first group of bytes beyond the limit', () => {
  // Base64 turns 3 bytes into 4 characters. Here most is 7,499,952 bytes, so 9,999,936 characters
  // and with the 61 a request of 9,999,997. One more byte opens another group of 4 and gives
  // 10,000,001.
  const most = Math.floor((10_000_000 - 61) / 4) * 3;
  assertSttAudioRequestFits(most, 'audio/wav');
  expect(() => assertSttAudioRequestFits(most + 1, 'audio/wav')).toThrow(
    expect.objectContaining({ requestBytes: 10_000_001 }),
  );
});

test.each([
  [200, '{"data_url":"data:,"}', { dataUrl: 'data:,', mimeType: 'audio/mpeg' }],
  [200, '{"data_url":"https://elsewhere.invalid/a.mp3"}', { error: 'invalid' }],
  [500, 'no voice', { error: 'refused', status: 500, detail: 'no voice' }],
  [307, '', { error: 'failed' }],
])('speech that is answered with %i %s', async (status, body, expected) => {
  const asked: unknown[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url);
    response.writeHead(status, { Location: '/elsewhere' }).end(body);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // The doubled slash at the end checks that speakText strips it before adding its path.
  const connection = { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}//`, token: 't' };
  expect(await speakText(async () => ({ connection }), ' Hi ', 'work')).toEqual(expected);
  server.close();
  // Exactly one request may arrive: in the case of 307 a second one to "/elsewhere" would mean
  // that the redirect was followed.
  expect(asked).toEqual(['/api/audio/speak?profile=work']);
});

test('only an unpackaged run can make Linux speak', () => {
  // The variable counts only when unpackaged, so packaged Linux stays silent despite the 1.
  const speaks = (packaged: boolean) => supportsSpeechOutput('linux', packaged, { QUORVEL_SPEECH_OUTPUT: '1' });
  expect([speaks(false), speaks(true), supportsSpeechOutput('win32', true, {})]).toEqual([true, false, true]);
});
