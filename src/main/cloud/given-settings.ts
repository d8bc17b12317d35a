/**
 * What an engine process read at its start, to be compared with what it would get now.
 *
 * - A secret manager is asked only when an engine starts, and at "Check again": it may ask its user.
 */
import { isRecord } from '../../shared/record.ts';
import {
  certainSecretMap,
  getApiServerKey,
  isPlatformEnvKey,
  proxyInForce,
  readEnv,
  resolvedSecretMap,
} from '../engine-files/index.ts';
import { fingerprint } from './owner-key.ts';

/** The settings that a process read at its start, beside its route. Fingerprints only, so they may be stored. */
export interface GivenSettings {
  /** The profile's `.env`, without what only its gateway reads. */
  keys: string;
  messengers: string;
  /** With its exceptions. */
  proxy: string;
  /** What the profile's command printed, by name. */
  secrets: Record<string, string>;
}

export type SettingsPart = keyof GivenSettings;

const mark = (value: unknown) => fingerprint('quorvel-given-settings', JSON.stringify(value));

/** What a process that starts now is given; nothing when that can't be told. */
export function settingsToGive(profile: string): GivenSettings | undefined {
  try {
    return { ...settingsInFiles(profile), secrets: markEach(resolvedSecretMap(profile)) };
  } catch {
    return undefined; // The process then never counts as outdated.
  }
}

/** The same for a comparison: without `secrets` while nobody knows what the command would print. */
export function settingsNow(profile: string): Partial<GivenSettings> {
  try {
    const secrets = certainSecretMap(profile);
    return { ...settingsInFiles(profile), ...(secrets && { secrets: markEach(secrets) }) };
  } catch {
    return {}; // A file that can't be read: its page says so, and a new process would fare no better.
  }
}

function settingsInFiles(profile: string): Omit<GivenSettings, 'secrets'> {
  const entries = Object.entries(readEnv(profile))
    // Its own ones the application writes by itself, but not the user's keys for vendors that it offers too.
    .filter(([name, value]) => value && !/^QUORVEL_(?!BYOK_)/.test(name))
    .sort(byName);
  return {
    keys: mark(entries.filter(([name]) => !isPlatformEnvKey(name))),
    messengers: mark([getApiServerKey(profile), entries.filter(([name]) => isPlatformEnvKey(name))]),
    proxy: mark(proxyInForce(profile)),
  };
}

const markEach = (secrets: Readonly<Record<string, string>>) =>
  Object.fromEntries(
    Object.entries(secrets)
      .sort(byName)
      .map(([name, value]) => [name, mark(value)]),
  );

const byName = ([one]: [string, ...unknown[]], [other]: [string, ...unknown[]]) => (one < other ? -1 : 1);

/**
 * Which parts have changed since. What isn't known on both sides is no difference. A command may print other values each
 * time, so that only new and missing names count, unless the user asks.
 */
export function changedSettings(
  given: Partial<GivenSettings> | undefined,
  now: Partial<GivenSettings>,
  { withSecretValues = false } = {},
): SettingsPart[] {
  const comparable = ({ secrets, ...files }: Partial<GivenSettings>) => ({
    ...files,
    secrets: secrets && JSON.stringify(withSecretValues ? secrets : Object.keys(secrets)),
  });
  const [before, after] = [comparable(given ?? {}), comparable(now)];
  const parts: SettingsPart[] = ['keys', 'messengers', 'proxy', 'secrets'];
  return parts.filter((part) => before[part] && after[part] && before[part] !== after[part]);
}

/** What a file says of them, if it says all. */
export function readGivenSettings(stored: unknown): GivenSettings | undefined {
  if (!isRecord(stored) || !isRecord(stored.secrets)) return undefined;
  const { keys, messengers, proxy, secrets } = stored;
  const areTexts = [keys, messengers, proxy, ...Object.values(secrets)].every((value) => typeof value === 'string');
  return areTexts ? (stored as unknown as GivenSettings) : undefined;
}
