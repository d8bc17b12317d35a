import { realpathSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { textWhenFree } from '../../../platform/files/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { parseJson } from '../../shared-files/index.ts';

/** What a gateway says of itself in `gateway.pid`. */
export interface GatewayPidRecord {
  pid: number;
  kind: 'ostrel-gateway';
  argv: string[];
  /** In hundredths of a second since 1970. */
  start_time: number;
  ostrel_home: string;
}

export interface GatewayPidEntry {
  path: string;
  pid: number;
  /** The file's trimmed text: a removal compares against it. */
  raw: string;
  /** Absent for a bare pid and for a record that lacks a field. */
  record?: GatewayPidRecord;
}

export const PID_FILE = 'gateway.pid';

export const gatewayPidPath = (profile: string) => join(profileHome(profile), PID_FILE);

export const isPositiveWhole = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

export function parseGatewayPidText(path: string, text: string): GatewayPidEntry | undefined {
  const raw = text.trim();
  const fields = (raw.startsWith('{') ? parseJson(raw) : { pid: Number(raw) }) as Partial<GatewayPidRecord> | undefined;
  const { pid, kind, argv, start_time, ostrel_home } = fields ?? {};
  if (!isPositiveWhole(pid)) return undefined;
  const isWhole =
    kind === 'ostrel-gateway' &&
    Array.isArray(argv) &&
    argv.length > 0 &&
    argv.every((word) => typeof word === 'string') &&
    isPositiveWhole(start_time) &&
    typeof ostrel_home === 'string' &&
    ostrel_home.trim() !== '';
  return { path, pid, raw, ...(isWhole && { record: { pid, kind, argv, start_time, ostrel_home } }) };
}

function parseGatewayPidFile(path: string): GatewayPidEntry | undefined {
  try {
    return parseGatewayPidText(path, textWhenFree(path));
  } catch {
    return undefined; // a record that can't be read names nobody
  }
}

export const readPidFileEntry = (profile: string) => parseGatewayPidFile(gatewayPidPath(profile));

/** Tells one gateway from the next; proves nothing. */
export const recordedGatewayPid = (profile: string) => readPidFileEntry(profile)?.pid;

const GATEWAY_WORD = /^gateway$|\/gateway\/run\.py$|\\gateway\\run\.py$|\/ostrel-gateway$|\\ostrel-gateway\.exe$/;

/** The profile that a command line's first profile option names, in lower case. */
export function selectedProfile(argv: readonly string[]): string | undefined {
  const words = argv.map((word) => word.trim().toLowerCase());
  for (const [index, word] of words.entries()) {
    if (word === '--profile' || word === '-p') return words[index + 1] ?? '';
    if (/^(--profile|-p)=/.test(word)) return word.slice(word.indexOf('=') + 1);
  }
  return undefined;
}

/** Whether the command line is that of a gateway for this profile. */
export function gatewayRecordProfileMatches({ argv }: { argv: readonly string[] }, profile: string): boolean {
  const isGateway = argv.some((word) => GATEWAY_WORD.test(word.trim().toLowerCase()));
  return isGateway && (selectedProfile(argv) ?? 'default') === profile.toLowerCase();
}

/** The form in which paths are compared. */
function canonicalOwnershipPath(path: string, platform: NodeJS.Platform = process.platform): string {
  return platform === 'win32' ? resolve(path).toLowerCase() : resolve(path);
}

export const sameName = (one: string, other: string, platform?: NodeJS.Platform) =>
  canonicalOwnershipPath(one, platform) === canonicalOwnershipPath(other, platform);

/** Whether both name one folder: whoever asks a process hears where a link or a junction leads. */
export const sameOwnershipPath = (one: unknown, other: string, platform?: NodeJS.Platform) =>
  typeof one === 'string' && one !== '' && sameName(followed(one), followed(other), platform);

function followed(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path; // what isn't there is compared as it is named
  }
}
