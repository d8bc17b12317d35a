import { FULL_DISK } from '../../../shared/full-disk.ts';
import { stripAnsi } from '../../engine-files/index.ts';
import { profileKey } from '../../profile-paths/index.ts';
import { RemoteError, saysUnknownProfile } from '../failure.ts';
import type { SshLine } from './line/line.ts';
import { lastLine } from './line/words.ts';

/** A launcher of the user's comes first: it is the way to an engine in an unusual place. */
const ENGINE_PLACES = [
  '~/.config/ostrel-desktop/remote-ostrel',
  '~/.ostrel/desktop-remote-ostrel',
  ...['~', '~/.ostrel', '/opt/ostrel'].flatMap((parent) =>
    ['.venv', 'venv'].map((venv) => `${parent}/ostrel-agent/${venv}/bin/ostrel`),
  ),
  '~/.local/bin/ostrel',
];

/** The head of a program that has its input as `asked` and the engine's command, or None, as `engine`. */
export const WITH_ENGINE = `
import json, os, shutil, subprocess, sys
asked = json.load(sys.stdin.buffer)
places = map(os.path.expanduser, ${JSON.stringify(ENGINE_PLACES)})
engine = next((p for p in places if os.path.isfile(p) and os.access(p, os.X_OK)), None) or shutil.which("ostrel")
`;

/** The head of a program in which `outcome(words)` runs the engine's command line, and is None without an engine. */
export const WITH_COMMAND_LINE = `${WITH_ENGINE}
def outcome(words):
    pipe = subprocess.PIPE
    done = engine and subprocess.run([engine] + words, stdin=subprocess.DEVNULL, stdout=pipe, stderr=pipe)
    text = lambda data: data.decode("utf-8", "replace")
    return done and {"ok": done.returncode == 0, "output": text(done.stdout), "error": text(done.stderr)}
`;

const RUN = `${WITH_COMMAND_LINE}
print(json.dumps(outcome(asked)))
`;

export interface SshEngineResult {
  ok: boolean;
  output: string;
  error: string;
}

/** What a program has made of `outcome`. */
export function engineResult(line: SshLine, result: SshEngineResult | null): SshEngineResult {
  if (!result) throw new RemoteError('ssh-no-engine', { host: line.login.host });
  return { ok: result.ok, output: stripAnsi(result.output), error: stripAnsi(result.error) };
}

/**
 * The engine's command line on the host. No shell sees the words. Rejects when it couldn't be run at all, and when the
 * disk is full there: in the engine's words it would be taken for this computer's.
 */
export async function sshRunEngine(line: SshLine, words: string[], timeoutMs?: number): Promise<SshEngineResult> {
  const result = engineResult(line, await line.python(RUN, words, timeoutMs));
  const reason = lastLine(result.error);
  if (!result.ok && FULL_DISK.test(reason)) throw new RemoteError('ssh-failed', { reason });
  return result;
}

/** What the command printed; throws its last words when it failed. */
export function outputOf({ ok, output, error }: SshEngineResult): string {
  if (!ok) throw new RemoteError('ssh-failed', { reason: lastLine(error || output) });
  return output;
}

export const sshEngineOutput = async (...command: Parameters<typeof sshRunEngine>): Promise<string> =>
  outputOf(await sshRunEngine(...command));

/** Where the engine itself says that the profile lives. */
export async function sshProfileHome(line: SshLine, profile?: string): Promise<string> {
  const name = profileKey(profile);
  const { ok, output: shown, error } = await sshRunEngine(line, ['profile', 'show', name], 20_000);
  if (!ok && saysUnknownProfile(error || shown)) throw new RemoteError('unknown-profile', { profile: name });
  if (!ok) throw new RemoteError('ssh-failed', { reason: lastLine(error || shown) });
  const only = (label: string) => {
    const found = [...shown.matchAll(new RegExp(`^${label}:[ \\t]+(.+)$`, 'gm'))];
    return found.length === 1 ? found[0]?.[1]?.trim() : undefined;
  };
  const home = only('Path')?.replace(/\/+$/, '');
  if (!home?.startsWith('/') || home.includes('\0') || only('Profile') !== name) {
    throw new RemoteError('ssh-profile-unverified', { profile: name });
  }
  return home;
}
