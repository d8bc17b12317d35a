/*
 * Carries one report to a box in two requests: a hello that must show the expected serial, then
 * the report itself. Between them the report is prepared and stored in the ledger, and after a
 * valid reply the accepted rows are retired there. A refusal or a wrong box ends the exchange
 * early with a status, while a broken or malformed reply throws and leaves the stored report
 * waiting.
 */
import { isRecord } from '../../../shared/record.ts';
import { check } from '../wire/fields.ts';
import { parseHello } from '../wire/hello.ts';
import { askBox, type BoxRequest, HELLO_PATH, readJsonReply } from '../wire/http.ts';
import { isCount } from './document.ts';
import type { UsageLedger } from './ledger.ts';
import { acknowledge, type IgnoredEntry, MAX_REPORT_BYTES, prepare, type UsageReportRequest } from './outbox.ts';

export interface UsageReportResult {
  status: 'sent' | 'partial' | 'wrong-box' | 'blocked' | 'failed' | 'stopped';
  ignored?: IgnoredEntry[];
  reportIntervalSec?: number;
}

/**
 * A symbol can't come out of parsed JSON, so no reply is mistaken for a refusal.
 */
const FORBIDDEN = Symbol('forbidden');
const isIgnoredEntry = (entry: unknown): entry is IgnoredEntry =>
  isRecord(entry) && typeof entry.part === 'string' && typeof entry.code === 'string';

async function ask(request: BoxRequest): Promise<unknown> {
  const reply = await askBox(request);
  if (reply.statusCode !== 403) return readJsonReply(reply, { limit: MAX_REPORT_BYTES });
  // The body of a 403 isn't read, so the reply has to be closed here.
  reply.destroy();
  return FORBIDDEN;
}

/** Proves the box, then reports to it. Throws when the exchange fails; the report then waits for the next one. */
export async function exchangeReport(
  ledger: UsageLedger,
  line: Omit<BoxRequest, 'path'>,
  request: UsageReportRequest,
): Promise<UsageReportResult> {
  const greeting = await ask({ ...line, path: HELLO_PATH });
  if (greeting === FORBIDDEN) return { status: 'blocked' };
  const hello = parseHello(greeting);
  if (hello.serialNumber !== request.serial) return { status: 'wrong-box' };
  if (hello.device?.blocked) return { status: 'blocked' };

  // update publishes the report to disk before it is sent. If the reply gets lost, the next
  // exchange finds the same body and sends it again.
  const body = ledger.update((document) => prepare(document, request));
  const reply = await ask({ ...line, path: '/api/v1/devices/report', body: JSON.stringify(body) });
  if (reply === FORBIDDEN || (isRecord(reply) && reply.blocked === true)) return { status: 'blocked' };
  check(isRecord(reply) && reply.accepted === true, 'reply-invalid');
  const { ignored, reportIntervalSec } = reply;
  check(Array.isArray(ignored) && ignored.every(isIgnoredEntry), 'reply-invalid');
  if (ignored.some(({ part }) => part === 'report')) return { status: 'wrong-box', ignored };
  // Reached after the reply's form is proved; a throw above leaves the rows in the outbox.
  ledger.update((document) => acknowledge(document, request.serial, body.reportId, ignored));
  return {
    status: ignored.length > 0 ? 'partial' : 'sent',
    ignored,
    ...(isCount(reportIntervalSec) && reportIntervalSec > 0 && { reportIntervalSec }),
  };
}
