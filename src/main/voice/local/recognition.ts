import { type ExecFileException, execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { enginePaths } from '../../profile-paths/index.ts';
import { modelFolder, recognitionScript } from './components.ts';

const LOCAL_STT_SPAWN_TIMEOUT_MS = 300_000;
/** How the recogniser says that its package or its model isn't there. */
const EXIT_MISSING = 3;
const PASSED_ON = ['SystemRoot', 'WINDIR', 'TEMP', 'TMP', 'TMPDIR', 'QUORVEL_ITN', 'QUORVEL_SENSEVOICE_LANG'];

/** From a fixed list, since it becomes part of a path. */
export const extensionFor = (mimeType: string) => `.${/^audio\/(wav|mp4|ogg)\b/.exec(mimeType.trim())?.[1] ?? 'webm'}`;

/** Runs the recogniser once, in a folder that lives as long as the request. Rejects with "missing" or "failed". */
export async function recognizeLocalAudio(
  audio: Uint8Array,
  extension: string,
  timeoutMs = LOCAL_STT_SPAWN_TIMEOUT_MS,
): Promise<string> {
  const scratch = await mkdtemp(join(tmpdir(), 'quorvel-local-stt-'));
  try {
    const speech = join(scratch, `speech${extension}`);
    const transcript = join(scratch, 'transcript.txt');
    await writeFile(speech, audio);
    await promisify(execFile)(enginePaths.OSTREL_PYTHON, ['-I', '-B', recognitionScript(), speech, transcript], {
      env: sealedEnvironment(scratch),
      windowsHide: true,
      timeout: timeoutMs,
      killSignal: 'SIGKILL',
      maxBuffer: 65_536,
    }).catch(({ code, signal, syscall }: ExecFileException) => {
      console.warn('[sensevoice] local recognition failed', code, signal);
      throw new Error(code === EXIT_MISSING || syscall?.startsWith('spawn') ? 'missing' : 'failed');
    });
    return (await readFile(transcript, 'utf8')).trim();
  } finally {
    await rm(scratch, { recursive: true, force: true }).catch(() => {}); // the system clears its temporary folder
  }
}

/** Built from nothing: no key, no home and no network of the user's reaches the recogniser. */
function sealedEnvironment(scratch: string): NodeJS.ProcessEnv {
  return {
    HOME: scratch,
    USERPROFILE: scratch,
    OSTREL_HOME: scratch,
    LOCALAPPDATA: scratch,
    HF_HUB_OFFLINE: '1',
    TRANSFORMERS_OFFLINE: '1',
    QUORVEL_SENSEVOICE_DIR: modelFolder(),
    PYTHONIOENCODING: 'utf-8',
    ...Object.fromEntries(PASSED_ON.filter((name) => process.env[name]).map((name) => [name, process.env[name]])),
  };
}
