import { profilePaths } from '../../profile-paths/index.ts';
import { changeSharedFile, createCachedReader, EngineFileError } from '../../shared-files/index.ts';
import { type EnvValues, envStatements, parseEnv, withEnvValues } from './env-text.ts';

const ENV_KEY_RE = /^[A-Za-z_][A-Za-z0-9_]*$/;

const read = createCachedReader((text) => parseEnv(text ?? ''));

/** The profile's `.env` by key. Read-only, for several callers share it. */
export function readEnv(profile?: string | null): EnvValues {
  return read(profilePaths(profile).envFile);
}

/** Sets a key in the profile's `.env`; an empty credential is taken out of it altogether. */
export function setEnvValue(key: string, value: string, profile?: string | null): void {
  setEnvValues({ [key]: value }, profile);
}

type EnvChanges = Readonly<Record<string, string | undefined>>;

/**
 * Several keys in one write: all of them or none. A key without a value is taken out, and so is an empty credential.
 * Changes that depend on what the file holds are given as a function, which may be asked again. True when it wrote.
 */
export function setEnvValues(
  changes: EnvChanges | ((present: EnvValues) => EnvChanges),
  profile?: string | null,
): boolean {
  return setEnvValuesIn(profilePaths(profile).envFile, changes);
}

export function setEnvValuesIn(file: string, changes: EnvChanges | ((present: EnvValues) => EnvChanges)): boolean {
  return changeSharedFile(file, (text = '') => editedEnvText(text, changes, file));
}

/** The text with the changes, checked; nothing when it holds them already. `file` is named in failures. */
export function editedEnvText(
  text: string,
  changes: EnvChanges | ((present: EnvValues) => EnvChanges),
  file: string,
): string | undefined {
  const values = checked(typeof changes === 'function' ? changes(parseEnv(text)) : changes, file);
  const edited = withEnvValues(text, values);
  if (edited === text) return undefined;
  // A quote that somebody left open above would swallow what is written here.
  const after = parseEnv(edited);
  const [others, othersNow] = [otherLines(text, values), otherLines(edited, values)];
  const isMended = envStatements(text).some(({ broken, key = '' }) => broken && Object.hasOwn(values, key));
  const changed = [...others.keys(), ...(isMended ? [] : othersNow.keys())].find(
    (key) => others.get(key)?.value !== othersNow.get(key)?.value,
  );
  if (changed === undefined && Object.keys(values).every((key) => after[key] === values[key])) return edited;
  throw unreadableEnv(file, text) ?? new EngineFileError('env-unreadable', { file, ...others.get(changed ?? '') });
}

/** The assignments that a write of `values` must leave as they are, by key. */
const otherLines = (text: string, values: EnvChanges) =>
  new Map(
    envStatements(text).flatMap((statement) =>
      statement.key && !Object.hasOwn(values, statement.key) ? [[statement.key, statement]] : [],
    ),
  );

/** The first line of a `.env` text that the engine skips; nothing when there is none. */
export function unreadableEnv(file: string, text: string): EngineFileError | undefined {
  const broken = envStatements(text).find((statement) => statement.broken);
  return broken && new EngineFileError('env-unreadable', { file, line: broken.line, key: broken.key });
}

function checked(changes: EnvChanges, file: string): EnvChanges {
  const entries = Object.entries(changes).map(([key, value]) => {
    if (!ENV_KEY_RE.test(key)) throw new EngineFileError('env-bad-key', { file, key });
    if (/[\r\n\0]/.test(value ?? '')) throw new EngineFileError('env-bad-value', { file, key });
    return [key, value === '' && /_(KEY|TOKEN)$/.test(key) ? undefined : value];
  });
  return Object.fromEntries(entries);
}
