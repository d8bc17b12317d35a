/** The form of the usage ledger, and the small rules that all who change it share. */
import { isRecord } from '../../../shared/record.ts';
import { check } from '../wire/fields.ts';

/**
 * The order matters in prepare: usage rows take their room in a report first, then skills, then
 * errors.
 */
export const PARTS = ['usage', 'skills', 'errors'] as const;
export type Part = (typeof PARTS)[number];

/**
 * The box that a total belongs to, and the day in Beijing time as year, month and day, so that
 * plain text comparison orders the dates.
 */
interface Day {
  serial: string;
  date: string;
}

/** The engine's counters as they were last seen in one profile. */
export interface UsageBaseline {
  instance: string;
  /** Which file the engine's store was. */
  store?: string;
  /**
   * Running counters, not a day's use; what is new shows against the next reading.
   */
  rows?: Record<string, { input: number; output: number; serial?: string }>;
  usageAt?: string;
  skills?: Record<string, { count: number; owner: string }>;
  skillsAt?: string;
}

/** A day's whole total, never an increment: received twice, it says the same. */
export type ReportRow = { date: string } & Record<string, unknown>;

/**
 * Stored in the outbox as it is sent, so a repeated report has the same reportId and the same
 * rows.
 */
export interface BoxUsageReport {
  reportId: string;
  boxSerialNumber: string;
  ledgerId: string;
  device: object;
  usage: ReportRow[];
  skills: { usage: ReportRow[] };
  errors: ReportRow[];
}

export interface Ledger {
  schemaVersion: 1;
  ledgerId: string;
  /**
   * decode refuses a ledger with another device's id, even when its form is right.
   */
  deviceId: string;
  profiles: Record<string, UsageBaseline>;
  addresses: { profile: string; address: string; serial: string; effectiveAt: string }[];
  /**
   * Sessions are kept by name so that one isn't counted twice in a day; a report carries just
   * their number.
   */
  usage: Record<
    string,
    Day & { modelName: string; inputTokens: number; outputTokens: number; sessions: string[]; flags: string[] }
  >;
  /**
   * The highest count that the box has taken stands in acknowledged; count is the day's total
   * here.
   */
  skills: Record<string, Day & { id: string; count: number; acknowledged: number; flags: string[] }>;
  errors: Record<string, Day & { type: string; count: number }>;
  skillConflicts: string[];
  /** For each box the report that it hasn't answered, with the keys of its rows. */
  outbox: Record<string, { body: BoxUsageReport; keys: Record<Part, string[]> }>;
  /** The totals that changed since the box last took them. */
  pending: Record<Part, string[]>;
}

/**
 * JSON keeps the borders between the parts: "a,b" with "c" and "a" with "b,c" give different keys.
 */
export const keyOf = (...parts: string[]) => JSON.stringify(parts);
/**
 * Past the largest safe integer additions would lose units, so such a number is no count.
 */
export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
/**
 * Shifts the time by eight hours and then cuts off the UTC date: 17:30 UTC on the 3rd becomes
 * 01:30 on the 4th. With daysBack 1 the shift is minus 16 hours, which gives the 3rd. A time that
 * can't be parsed throws.
 */
export const beijingDate = (time: string, daysBack = 0) =>
  new Date(Date.parse(time) + (8 - 24 * daysBack) * 3_600_000).toISOString().slice(0, 10);

/**
 * No arguments give 0. The total is checked as well, because two valid counts can add up to more
 * than a safe integer.
 */
export function sum(...counts: number[]): number {
  const total = counts.reduce((one, other) => one + other, 0);
  check([...counts, total].every(isCount), 'usage-count-invalid');
  return total;
}

export function addOnce(list: string[], value: string): void {
  if (!list.includes(value)) list.push(value);
}

/** A base URL in the one spelling by which routes are compared; nothing for one that can't be a route. */
export function usageAddress(baseUrl: string): string | undefined {
  const url = URL.parse(baseUrl);
  const isPlain =
    url && ['http:', 'https:'].includes(url.protocol) && !(url.username || url.password || url.search || url.hash);
  return isPlain ? url.href.replace(/\/+$/, '') : undefined;
}

/**
 * The random ledgerId tells a new ledger's reports from those of the one it replaces.
 */
export function fresh(deviceId: string): Ledger {
  const pending = { usage: [], skills: [], errors: [] };
  return {
    schemaVersion: 1,
    ledgerId: crypto.randomUUID(),
    deviceId,
    profiles: {},
    addresses: [],
    usage: {},
    skills: {},
    errors: {},
    skillConflicts: [],
    outbox: {},
    pending,
  };
}

/**
 * A rule answers for one value and doesn't throw on a wrong type; the helpers below build larger
 * rules from smaller ones, up to isLedger.
 */
type Rule = (value: unknown) => boolean;
const text: Rule = (value) => typeof value === 'string';
const time: Rule = (value) => typeof value === 'string' && !Number.isNaN(Date.parse(value));
const optional =
  (rule: Rule): Rule =>
  (value) =>
    value === undefined || rule(value);
const listOf =
  (rule: Rule): Rule =>
  (value) =>
    Array.isArray(value) && value.every(rule);
const mapOf =
  (rule: Rule): Rule =>
  (value) =>
    isRecord(value) && Object.values(value).every(rule);
/**
 * A missing field is tested as undefined, which passes just where its rule is optional. Fields
 * without a rule are ignored, so a new field needs its entry here to be checked.
 */
const shape =
  (fields: Record<string, Rule>): Rule =>
  (value) =>
    isRecord(value) && Object.entries(fields).every(([name, rule]) => rule(value[name]));
const texts = listOf(text);
const rows = listOf(isRecord);
const keys = shape({ usage: texts, skills: texts, errors: texts });
/**
 * Tests the form and not the calendar, which is enough for the comparisons of dates as text.
 */
const day = { serial: text, date: (value: unknown) => typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value) };

const isLedger = shape({
  schemaVersion: (value) => value === 1,
  ledgerId: (value) => text(value) && value !== '',
  profiles: mapOf(
    shape({
      instance: text,
      usageAt: optional(time),
      skillsAt: optional(time),
      rows: optional(mapOf(shape({ input: isCount, output: isCount }))),
      skills: optional(mapOf(shape({ count: isCount, owner: text }))),
    }),
  ),
  addresses: listOf(
    shape({
      profile: text,
      serial: text,
      effectiveAt: time,
      // An address that usageAddress refuses makes the whole ledger invalid.
      address: (value) => usageAddress(String(value)) !== undefined,
    }),
  ),
  usage: mapOf(
    shape({ ...day, modelName: text, inputTokens: isCount, outputTokens: isCount, sessions: texts, flags: texts }),
  ),
  skills: mapOf(shape({ ...day, id: text, count: isCount, acknowledged: isCount, flags: texts })),
  errors: mapOf(shape({ ...day, type: text, count: isCount })),
  skillConflicts: texts,
  outbox: mapOf(
    shape({
      keys,
      body: shape({ reportId: text, boxSerialNumber: text, usage: rows, skills: shape({ usage: rows }), errors: rows }),
    }),
  ),
  pending: keys,
});

export const encode = (ledger: Ledger) => `${JSON.stringify(ledger)}\n`;

/** Taken whole or not at all. */
export function decode(bytes: Uint8Array, deviceId: string): Ledger | undefined {
  let ledger: Ledger;
  try {
    // Bytes that aren't UTF-8 don't throw here but become replacement characters; JSON.parse or
    // the rules then judge the text.
    ledger = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    return undefined; // No JSON is no ledger.
  }
  // The form comes first: for a null or a list the second half would read a field that isn't
  // there.
  const isOurs = isLedger(ledger) && ledger.deviceId === deviceId;
  // A waiting report must bear this ledger's id, which the rules for the body don't test.
  return isOurs && Object.values(ledger.outbox).every(({ body }) => body.ledgerId === ledger.ledgerId)
    ? ledger
    : undefined;
}
