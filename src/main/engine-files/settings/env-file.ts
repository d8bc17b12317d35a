import { profilePaths } from '../paths/profile-home.ts';
import { createCachedReader } from '../writing/cached-read.ts';
import { changeSharedFile } from '../writing/shared-file.ts';

const ENV_KEY_RE = /^[A-Za-z_][A-Za-z0-9_]*$/;
const ASSIGNMENT_RE = /^\s*(#?)\s*(export\s+)?([A-Za-z_][A-Za-z0-9_]*)\s*=(.*)$/;

export type EnvValues = Readonly<Record<string, string>>;

const read = createCachedReader((text) => parseEnv(text ?? ''));

/** The profile's `.env` by key. Read-only, for several callers share it. */
export function readEnv(profile?: string | null): EnvValues {
  return read(profilePaths(profile).envFile);
}

/** The last active assignment of a key holds, as it does for the engine. */
export function parseEnv(text: string): EnvValues {
  const values: Record<string, string> = {};
  for (const line of text.replace(/^\uFEFF/, '').split('\n')) {
    const [, comment, , key, value] = ASSIGNMENT_RE.exec(line.trimEnd()) ?? [];
    if (key && !comment) values[key] = unquoteDotenvValue(value ?? '');
  }
  return values;
}

/** The trimmed value without one pair of matching quotes around it. */
export function unquoteDotenvValue(raw: string): string {
  const value = raw.trim();
  const quote = value[0];
  return value.length > 1 && (quote === '"' || quote === "'") && value.at(-1) === quote ? value.slice(1, -1) : value;
}

/** Sets a key in the profile's `.env`; an empty credential is taken out of it altogether. */
export function setEnvValue(key: string, value: string, profile?: string | null): void {
  if (!ENV_KEY_RE.test(key)) throw new Error(`"${key}" can not be the name of an environment variable`);
  if (/[\r\n]/.test(value)) throw new Error(`The value of ${key} must stand on one line`);
  const removes = value === '' && isCredentialKey(key);
  changeSharedFile(profilePaths(profile).envFile, (text) => {
    if (text === undefined) return removes ? undefined : `${key}=${value}\n`;
    return removes ? withoutEnvKey(text, key) : withEnvValue(text, key, value);
  });
}

/**
 * The first assignment of the key, commented out or not, takes the value; later active ones take it too,
 * because the last one is what the engine reads.
 */
function withEnvValue(text: string, key: string, value: string): string {
  let found = false;
  const lines = text.split('\n').map((line) => {
    const assignment = assignmentOf(line, key);
    if (!assignment || (found && assignment.commented)) return line;
    found = true;
    return `${assignment.exported ? 'export ' : ''}${key}=${value}`;
  });
  if (!found) lines.push(`${key}=${value}`);
  return lines.join('\n');
}

function withoutEnvKey(text: string, key: string): string {
  return text
    .split('\n')
    .filter((line) => !assignmentOf(line, key))
    .join('\n');
}

function assignmentOf(line: string, key: string): { commented: boolean; exported: boolean } | undefined {
  const [, comment, exported, name] = ASSIGNMENT_RE.exec(line.replace(/^\uFEFF/, '').trimEnd()) ?? [];
  return name === key ? { commented: comment !== '', exported: exported !== undefined && comment === '' } : undefined;
}

function isCredentialKey(key: string): boolean {
  return key.endsWith('_KEY') || key.endsWith('_TOKEN');
}
