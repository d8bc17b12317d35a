/** Keys that a program of the user's prints, as lines of a `.env`: `secrets.command` in `config.yaml` names it. */
import { spawn } from 'node:child_process';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../../processes/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { valueAt } from '../../shared-files/index.ts';
import { getEnhancedPath } from '../program/engine-command.ts';
import { readConfigDocument } from '../settings/config-file.ts';
import { type EnvValues, parseEnv } from '../settings/env-text.ts';
import { environmentFinisher } from '../settings/proxy.ts';

/** A vault may have to ask its user first. */
const COMMAND_TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 1_048_576;
/** A vault that was locked may be open by now. */
const RETRY_AFTER_MS = 30_000;

interface CommandSecrets {
  /** After a failure those of the answer before: a vault that is locked again takes no key away. */
  values: EnvValues;
  /** Why the command gave nothing. What it printed is never told: it may hold a key. */
  failure?: 'not-a-list' | 'not-started' | 'timeout' | 'too-much-output' | 'failed';
}

interface Asking {
  profile?: string | null;
  command: string;
  /** When it answered. Until then nobody asks again, or the user would be asked twice. */
  at?: number;
  answer: Promise<CommandSecrets>;
  /** The newest answer of this command; the one before while it runs again. */
  known?: CommandSecrets;
}

/** By the profile's home. */
const askings = new Map<string, Asking>();

/** Runs the profile's command, unless its answer is known and young enough. Never rejects. */
export function loadCommandSecrets(
  profile?: string | null,
  maxAgeMs = Number.POSITIVE_INFINITY,
): Promise<CommandSecrets> {
  const words = commandOf(profile);
  if (words === undefined || words === null) return Promise.resolve({ values: {} });
  const last = lastAsking(profile);
  const goodForMs = last?.known?.failure ? Math.min(maxAgeMs, RETRY_AFTER_MS) : maxAgeMs;
  if (last && (last.at === undefined || performance.now() - last.at < goodForMs)) return answerOf(last, maxAgeMs);

  const home = profileHome(profile);
  const answer = run(words, home, profile).then((secrets) => {
    if (secrets.failure) console.warn('[secrets] the command gave no keys:', secrets.failure);
    asking.at = performance.now();
    asking.known = secrets.failure && last?.known ? { ...secrets, values: last.known.values } : secrets;
    return asking.known;
  });
  const asking: Asking = { profile, command: JSON.stringify(words), answer, known: last?.known };
  askings.set(home, asking);
  return answerOf(asking, maxAgeMs);
}

/** One that hung is asked beside whoever needs its keys: it must not cost every start and every message its minute. */
async function answerOf({ known, answer }: Asking, maxAgeMs: number): Promise<CommandSecrets> {
  return known?.failure === 'timeout' && maxAgeMs > 0 ? known : answer;
}

/** Its last answer, however old, also when that was a failure; the command runs only if it was never asked. */
export function lastCommandSecrets(profile?: string | null): Promise<CommandSecrets> {
  const last = lastAsking(profile);
  return last ? answerOf(last, Number.POSITIVE_INFINITY) : loadCommandSecrets(profile);
}

/** What the command printed last; empty until `loadCommandSecrets` has asked it. */
export function resolvedSecretMap(profile?: string | null): EnvValues {
  return lastAsking(profile)?.known?.values ?? {};
}

/** Whether the command of any profile gives a key of this name, which is then the user's own. */
export function isCommandSecret(name: string): boolean {
  return [...askings.values()].some(({ profile }) => Boolean(resolvedSecretMap(profile)[name]?.trim()));
}

/** The same; undefined while nobody can tell what the command would print now. */
export function certainSecretMap(profile?: string | null): EnvValues | undefined {
  const known = lastAsking(profile)?.known;
  if (known) return known.failure ? undefined : known.values;
  return (commandOf(profile) ?? null) === null ? {} : undefined;
}

export function invalidateSecretsCache(): void {
  askings.clear();
}

const commandOf = (profile?: string | null) => valueAt(readConfigDocument(profile), ['secrets', 'command']);

function lastAsking(profile?: string | null): Asking | undefined {
  const last = askings.get(profileHome(profile));
  return last && last.command === JSON.stringify(commandOf(profile)) ? last : undefined;
}

async function run(words: unknown, cwd: string, profile?: string | null): Promise<CommandSecrets> {
  const isList =
    Array.isArray(words) && words.every((word) => typeof word !== 'object' && !String(word).includes('\0'));
  const [program, ...args] = isList ? words.map(String) : [];
  if (!program) return { values: {}, failure: 'not-a-list' };
  const { promise, resolve } = Promise.withResolvers<CommandSecrets>();
  const fail = (failure: CommandSecrets['failure']) => resolve({ values: {}, failure });
  const finish = await environmentFinisher(profile); // A vault may be elsewhere.
  const env = finish({ ...process.env, PATH: getEnhancedPath() });
  const timer = setTimeout(() => fail('timeout'), COMMAND_TIMEOUT_MS);
  try {
    const child = spawn(program, args, { ...HIDDEN_SUBPROCESS_OPTIONS, cwd, env, stdio: ['ignore', 'pipe', 'ignore'] });
    const chunks: Buffer[] = [];
    let size = 0;
    child.stdout.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > MAX_OUTPUT_BYTES) fail('too-much-output');
      else chunks.push(chunk);
    });
    child.on('error', () => fail('not-started'));
    child.on('close', (code) =>
      code === 0 ? resolve({ values: parseEnv(Buffer.concat(chunks).toString()) }) : fail('failed'),
    );
    const secrets = await promise;
    child.kill('SIGKILL');
    child.stdout.destroy();
    return secrets;
  } catch {
    // Windows refuses at once to run a batch file without a shell.
    return { values: {}, failure: 'not-started' };
  } finally {
    clearTimeout(timer);
  }
}
