import { execFile } from 'node:child_process';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { whenFree } from '../../platform/files/index.ts';
import { isRecord } from '../../shared/record.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { digest, parseJson } from '../shared-files/index.ts';
import { validateDashboardModelLibraryCompatSource } from './library-source.ts';
import {
  type DashboardCompatResult,
  OSTREL_AGENT_COMPAT_VERSION,
  PATCH_PROGRAM,
  patchInput,
  patchNotRun,
  SERVER_SOURCE,
} from './program.ts';

/** In the checkout, so that it goes when that engine goes. */
export const PATCH_NOTE = '.quorvel-patch.json';
const HEAD = `
import json, sys
asked = json.load(sys.stdin.buffer)
sources = [asked["source"]]
pythons = lambda path: [sys.executable]
`;
const LIMIT_MS = 60_000;

interface PatchNote {
  /** Digests of the server's source: before it was first patched, and as the patch left it. */
  original: string;
  patched: string;
  result: DashboardCompatResult;
}

export async function readPatchNote(checkout: string): Promise<PatchNote | undefined> {
  const note = parseJson(await whenFree(() => readFile(join(checkout, PATCH_NOTE), 'utf8')).catch(() => '')); // It was never patched.
  return isRecord(note) && isRecord(note.result) ? (note as unknown as PatchNote) : undefined;
}

/** Patches the engine on this machine, once for each that is installed. Never rejects. */
export async function ensureLocalDashboardCompatibility({
  OSTREL_REPO,
  OSTREL_PYTHON,
  OSTREL_HOME,
}: Record<`OSTREL_${'REPO' | 'PYTHON' | 'HOME'}`, string> = enginePaths): Promise<DashboardCompatResult> {
  const source = join(OSTREL_REPO, SERVER_SOURCE);
  try {
    const [before, note] = await Promise.all([
      readFile(source).then((bytes) => digest(bytes)),
      readPatchNote(OSTREL_REPO),
    ]);
    const isAsLeft = note !== undefined && note.patched === before;
    if (isAsLeft && note.result.version === OSTREL_AGENT_COMPAT_VERSION) return { ...note.result, applied: false };

    const options = { timeout: LIMIT_MS, windowsHide: true };
    const running = promisify(execFile)(OSTREL_PYTHON, ['-I', '-c', HEAD + PATCH_PROGRAM], options);
    running.child.stdin?.on('error', () => {}); // It has ended, and tells why.
    running.child.stdin?.end(JSON.stringify({ ...patchInput('local', join(OSTREL_HOME, 'desktop-compat')), source }));
    const { stdout } = await running.catch(({ stderr, code }) => {
      // Its own message quotes the whole program.
      throw new Error(String(stderr).trim().split('\n').at(-1) || String(code));
    });
    const result: DashboardCompatResult = JSON.parse(stdout);
    const after = await readFile(source);
    if (result.ok && !validateDashboardModelLibraryCompatSource(after.toString())) throw new Error('not written');

    const written: PatchNote = { original: isAsLeft ? note.original : before, patched: digest(after), result };
    await writeFile(join(OSTREL_REPO, PATCH_NOTE), JSON.stringify(written));
    return result;
  } catch (error) {
    return patchNotRun('local', error);
  }
}
