/** Which totals go into a report, and which the box's reply retires. A report stays as it is until it is answered. */
import type { SharedSkillSnapshot } from '../skills/state.ts';
import { check } from '../wire/fields.ts';
import { freezeSkill } from './accumulate.ts';
import { type BoxUsageReport, beijingDate, type Ledger, PARTS, type Part, type ReportRow } from './document.ts';

/**
 * 256 KiB, for the report as JSON; the exchange uses the same limit for the replies it reads.
 */
export const MAX_REPORT_BYTES = 262_144;

export interface UsageReportRequest {
  serial: string;
  now: string;
  device: object;
  snapshot?: SharedSkillSnapshot;
}

/**
 * The box writes these entries, and only part and code are checked as text, so field and date stay
 * unknown.
 */
export interface IgnoredEntry {
  part: string;
  code: string;
  field?: unknown;
  date?: unknown;
}

const rowsOf = (body: BoxUsageReport, part: Part) => (part === 'skills' ? body.skills.usage : body[part]);
/**
 * Counts UTF-8 bytes, not characters: a Chinese character in a name takes three.
 */
const fits = (body: BoxUsageReport) => Buffer.byteLength(JSON.stringify(body)) <= MAX_REPORT_BYTES;

/**
 * Builds a fresh row with its own list of flags, so a stored report doesn't change when the ledger
 * does. A key whose total is gone gives undefined.
 */
function rowOf(ledger: Ledger, part: Part, key: string): ReportRow | undefined {
  const [usage, skill, error] = [ledger.usage[key], ledger.skills[key], ledger.errors[key]];
  if (part === 'skills')
    return skill && { date: skill.date, id: skill.id, count: skill.count, flags: [...skill.flags] };
  if (part === 'errors') return error && { date: error.date, type: error.type, count: error.count };
  if (!usage) return undefined;
  const { date, modelName, inputTokens, outputTokens, sessions, flags } = usage;
  return { date, modelName, inputTokens, outputTokens, sessions: sessions.length, flags: [...flags] };
}

export function prepare(ledger: Ledger, { serial, now, device, snapshot }: UsageReportRequest): BoxUsageReport {
  // Both ends are included: today and the 30 days before it. A date in the future isn't recent
  // either.
  const isRecent = (day?: { date: string }) =>
    day !== undefined && day.date >= beijingDate(now, 30) && day.date <= beijingDate(now);
  // Drops old keys for all boxes, not just the one being reported to; the totals themselves stay
  // in the ledger.
  for (const part of PARTS) ledger.pending[part] = ledger.pending[part].filter((key) => isRecent(ledger[part][key]));
  const waiting = ledger.outbox[JSON.stringify(serial)]?.body;
  const waitingRows = waiting ? PARTS.flatMap((part) => rowsOf(waiting, part)) : [];
  // One without rows would never grow old, and keep all later usage back.
  if (waiting && waitingRows.length > 0 && waitingRows.every(isRecent)) return waiting;

  // Replaces a waiting report that was empty or has a row out of the window. Its recent rows that
  // are still pending are picked up again below.
  const body: BoxUsageReport = {
    reportId: crypto.randomUUID(),
    boxSerialNumber: serial,
    ledgerId: ledger.ledgerId,
    device,
    usage: [],
    skills: { usage: [] },
    errors: [],
  };
  if (snapshot?.serial === serial) {
    const { observedAt, installed, installResults } = snapshot;
    Object.assign(body.skills, { observedAt, installed, installResults });
    // The skill inventory gives way when it is too large, so that the counts can still go.
    if (!fits(body)) body.skills = { usage: [] };
  }
  check(fits(body), 'report-too-large');
  const keys: Record<Part, string[]> = { usage: [], skills: [], errors: [] };
  for (const part of PARTS) {
    for (const key of ledger.pending[part]) {
      const row = ledger[part][key]?.serial === serial && rowOf(ledger, part, key);
      if (!row) continue;
      // The row is added, measured and taken out again when it is too much. The rest of this part
      // then stays pending, while the next part still tries its own rows.
      rowsOf(body, part).push(row);
      if (!fits(body)) {
        rowsOf(body, part).pop();
        break;
      }
      // Added only once the row has stayed, so that key and row share an index; acknowledge relies
      // on that.
      keys[part].push(key);
    }
  }
  ledger.outbox[JSON.stringify(serial)] = { body, keys };
  return body;
}

function holdsBack(entry: IgnoredEntry, part: Part, index: number, row: ReportRow): boolean {
  // The box took the row, and only didn't know a flag.
  if (entry.code === 'unknown-value' && String(entry.field).includes('flags')) return false;
  const name = part === 'skills' ? 'skills.usage' : part;
  // For usage, the name usage refuses the whole part and usage[2] just the row at index 2. A date
  // in the entry narrows either to the rows of that day.
  return [name, `${name}[${index}]`].includes(entry.part) && (!entry.date || entry.date === row.date);
}

export function acknowledge(ledger: Ledger, serial: string, reportId: string, ignored: IgnoredEntry[]): void {
  const entry = ledger.outbox[JSON.stringify(serial)];
  // A reply to a report that has been replaced must not retire the rows of its successor.
  check(entry?.body.reportId === reportId, 'report-changed');
  for (const part of PARTS) {
    for (const [index, key] of entry.keys[part].entries()) {
      const sent = rowsOf(entry.body, part)[index];
      if (!sent || ignored.some((refusal) => holdsBack(refusal, part, index, sent))) continue;
      if (part === 'skills') {
        const count = Number(sent.count);
        // If the total is gone, it is rebuilt from the sent row, so that what the box took is
        // still on record.
        const total = ledger.skills[key] ?? {
          serial,
          date: sent.date,
          id: String(sent.id),
          count,
          acknowledged: 0,
          flags: [],
        };
        // The larger number wins: with 5 acknowledged, a row with 3 leaves it at 5.
        ledger.skills[key] = { ...total, acknowledged: Math.max(total.acknowledged, count) };
        if (ledger.skillConflicts.includes(key)) freezeSkill(ledger, key);
      }
      // A total that has grown since goes with the next report.
      if (JSON.stringify(rowOf(ledger, part, key)) === JSON.stringify(sent))
        ledger.pending[part] = ledger.pending[part].filter((other) => other !== key);
    }
  }
  // Refused rows leave the outbox too, but their keys are still pending and go into the next
  // report.
  delete ledger.outbox[JSON.stringify(serial)];
}

/** For each box, the days that it hasn't taken yet. */
export function pendingDays(ledger: Ledger): Map<string, Set<string>> {
  const days = new Map<string, Set<string>>();
  for (const part of PARTS) {
    // A key can be both pending and in a waiting report; the set of dates counts its day once.
    for (const key of [...ledger.pending[part], ...Object.values(ledger.outbox).flatMap(({ keys }) => keys[part])]) {
      const total = ledger[part][key];
      if (total) days.set(total.serial, (days.get(total.serial) ?? new Set<string>()).add(total.date));
    }
  }
  return days;
}
