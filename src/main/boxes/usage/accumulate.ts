/** Turns the engine's ever-growing counters into day totals. Baseline and totals change together: nothing counts twice. */
import { hash } from 'node:crypto';
import { check } from '../wire/fields.ts';
import { addOnce, beijingDate, keyOf, type Ledger, sum, type UsageBaseline, usageAddress } from './document.ts';

export const NAMING_COLUMNS = [
  'session_id',
  'model',
  'billing_provider',
  'billing_base_url',
  'billing_mode',
  'task',
] as const;
export const COUNTING_COLUMNS = ['input_tokens', 'cache_read_tokens', 'cache_write_tokens', 'output_tokens'] as const;
export type UsageRow = Record<(typeof NAMING_COLUMNS)[number], string> &
  Record<(typeof COUNTING_COLUMNS)[number], number>;

/** What couldn't be read is missing, and its baseline stays. */
export interface UsageSample {
  profile: string;
  instance: string;
  /** Which file the engine's store is; missing when there is none. */
  store?: string;
  routes: { address: string; serial: string }[];
  skills: { id: string; name: string; serial: string; conflict: boolean }[];
  usage?: UsageRow[];
  skillCounts?: Map<string, number>;
  /** Those of the user's own routes, in any profile: what is spent there can't be told from the box's. */
  excludedAddresses: string[];
}

const GAP_MS = 660_000;

function flagGap(flags: string[], before: string | undefined, now: string): void {
  const passed = before ? Date.parse(now) - Date.parse(before) : 0;
  if (passed < 0 || passed > GAP_MS) addOnce(flags, 'precision-gap');
}

function recordError(ledger: Ledger, serial: string, date: string, type: string): void {
  const key = keyOf(serial, date, type);
  if (ledger.errors[key]) return;
  ledger.errors[key] = { serial, date, type, count: 1 };
  addOnce(ledger.pending.errors, key);
}

export function accumulate(ledger: Ledger, samples: UsageSample[], now: string): void {
  for (const sample of samples) {
    const stored = ledger.profiles[sample.profile];
    // A store that is away may come back, with all that was counted.
    if (stored?.instance === sample.instance && stored.store && !sample.store) continue;
    // One that was put in its place, as from a backup, brings a past that was counted when it happened.
    const goesOn = stored?.instance === sample.instance && (stored.store ?? sample.store) === sample.store;
    const baseline = { ...(goesOn && stored), instance: sample.instance, store: sample.store };
    countTokens(ledger, sample, baseline, now);
    countSkills(ledger, sample, baseline, now);
    ledger.profiles[sample.profile] = baseline;
  }
}

/** Which box each address of the profile belongs to, or last did. */
function bindRoutes(ledger: Ledger, { profile, routes }: UsageSample, now: string) {
  const own = ledger.addresses.filter((binding) => binding.profile === profile);
  const serials = new Map(own.map(({ address, serial }) => [address, serial]));
  for (const { address, serial } of routes) {
    if (serials.get(address) !== serial) ledger.addresses.push({ profile, address, serial, effectiveAt: now });
    serials.set(address, serial);
  }
  return serials;
}

function countTokens(ledger: Ledger, sample: UsageSample, baseline: UsageBaseline, now: string): void {
  const serials = bindRoutes(ledger, sample, now);
  if (!sample.usage) return;
  const date = beijingDate(now);
  const rows: UsageBaseline['rows'] = {};
  for (const row of sample.usage) {
    const rowKey = hash('sha256', keyOf(...NAMING_COLUMNS.map((column) => row[column])));
    check(!rows[rowKey], 'usage-row-duplicate');
    const input = sum(row.input_tokens, row.cache_read_tokens, row.cache_write_tokens);
    const output = sum(row.output_tokens);
    const address = usageAddress(row.billing_base_url) ?? '';
    const serial = serials.get(address);
    rows[rowKey] = { input, output, serial };
    const old = baseline.rows?.[rowKey] ?? { input: 0, output: 0, serial };
    if (!baseline.rows || !serial || old.serial !== serial) continue;
    if (
      sample.excludedAddresses.includes(address) ||
      sample.routes.some((route) => route.address === address && route.serial !== serial)
    ) {
      recordError(ledger, serial, date, 'usage-address-shared');
      continue;
    }
    // Counters that fell are a new baseline.
    if (old.input > input || old.output > output || (old.input === input && old.output === output)) continue;
    const key = keyOf(serial, date, row.model);
    const total = ledger.usage[key] ?? {
      serial,
      date,
      modelName: row.model,
      inputTokens: 0,
      outputTokens: 0,
      sessions: [],
      flags: [],
    };
    total.inputTokens = sum(total.inputTokens, input - old.input);
    total.outputTokens = sum(total.outputTokens, output - old.output);
    addOnce(total.sessions, keyOf(sample.profile, sample.instance, row.session_id));
    flagGap(total.flags, baseline.usageAt, now);
    ledger.usage[key] = total;
    addOnce(ledger.pending.usage, key);
  }
  Object.assign(baseline, { rows, usageAt: now });
}

/** Uses of a name that two skills have belong to neither. What the box has taken already stands. */
export function freezeSkill(ledger: Ledger, key: string): void {
  const total = ledger.skills[key];
  if (total?.acknowledged) {
    if (total.count === total.acknowledged && total.flags.includes('skill-name-conflict')) return;
    total.count = total.acknowledged;
    addOnce(total.flags, 'skill-name-conflict');
    addOnce(ledger.pending.skills, key);
  } else {
    delete ledger.skills[key];
    ledger.pending.skills = ledger.pending.skills.filter((other) => other !== key);
  }
}

function countSkills(ledger: Ledger, { skills, skillCounts }: UsageSample, baseline: UsageBaseline, now: string): void {
  if (!skillCounts) return;
  const date = beijingDate(now);
  const seen = new Map<string, { count: number; owner: string }>();
  for (const { id, name, serial, conflict } of skills) {
    const count = sum(skillCounts.get(name) ?? 0);
    const owner = keyOf(serial, id);
    const key = keyOf(serial, date, id);
    seen.set(name, { count, owner });
    if (conflict) {
      addOnce(ledger.skillConflicts, key);
      recordError(ledger, serial, date, 'skill-name-conflict');
      freezeSkill(ledger, key);
    }
    const old = baseline.skills?.[name];
    if (old?.owner !== owner || old.count >= count || ledger.skillConflicts.includes(key)) continue;
    const total = ledger.skills[key] ?? { serial, date, id, count: 0, acknowledged: 0, flags: [] };
    total.count = sum(total.count, count - old.count);
    flagGap(total.flags, baseline.skillsAt, now);
    ledger.skills[key] = total;
    addOnce(ledger.pending.skills, key);
  }
  Object.assign(baseline, { skills: Object.fromEntries(seen), skillsAt: now });
}
