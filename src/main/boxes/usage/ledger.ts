import { hash } from 'node:crypto';
import { join } from 'node:path';
import { fileBytes, publishIfUnchanged } from '../../engine-files/index.ts';
import { check } from '../wire/fields.ts';
import { decode, fresh, type Ledger } from './document.ts';
import { pendingDays } from './outbox.ts';

export type UsageLedger = ReturnType<typeof createUsageLedger>;

/** The data root's ledger on disk. A change is published whole, or throws and has not happened. */
export function createUsageLedger(root: string, deviceId: () => string, current: () => boolean) {
  const file = join(root, 'intranet-usage.json');
  /** In memory, because the pane asks twice a second and the file only grows. */
  let days: Map<string, Set<string>> | undefined;

  function setAside(bytes: Buffer): void {
    const copy = join(root, `intranet-usage.invalid-${hash('sha256', bytes)}.json`);
    check(fileBytes(copy) || publishIfUnchanged(copy, undefined, bytes.toString('utf8')), 'ledger-backup-failed');
  }

  /** Only a sample may begin a ledger, or replace one that can't be read. */
  function update<T>(change: (ledger: Ledger) => T, mayBegin = false): T {
    check(current(), 'stopped');
    const bytes = fileBytes(file);
    const stored = bytes && decode(bytes, deviceId());
    check(stored || mayBegin, 'ledger-invalid');
    if (bytes && !stored) setAside(bytes);
    const ledger = stored || fresh(deviceId());
    const result = change(ledger);
    check(publishIfUnchanged(file, bytes, `${JSON.stringify(ledger)}\n`), 'ledger-write-failed');
    days = pendingDays(ledger);
    return result;
  }

  return { update, pendingReportDays: (serial: string) => days && (days.get(serial)?.size ?? 0) };
}
