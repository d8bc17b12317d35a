import { hash } from 'node:crypto';
import { once } from 'node:events';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { createFileOnce } from '../../roots/index.ts';
import { fileBytes, publishIfUnchanged } from '../../shared-files/index.ts';
import { check } from '../wire/fields.ts';
import { decode, encode, type Ledger } from './document.ts';
import { pendingDays } from './outbox.ts';
import type { Sampled, SampleTask } from './sample-thread.ts';

/** In the bundle it is an entry of its own (scripts/build.ts), one folder above the code. */
const THREAD = new URL(import.meta.url.endsWith('.ts') ? 'sample-thread.ts' : '../usage-thread.js', import.meta.url);
const SAMPLE_TRIES = 3;

export type UsageLedger = ReturnType<typeof createUsageLedger>;

async function sampleOnThread(task: SampleTask): Promise<Sampled> {
  const [sampled] = await once(new Worker(THREAD, { workerData: task, execArgv: [] }), 'message');
  return sampled;
}

/** The data root's ledger on disk. A change is published whole, or throws and has not happened. */
export function createUsageLedger(root: string, deviceId: () => string, current: () => boolean) {
  const file = join(root, 'intranet-usage.json');
  /** In memory, because the pane asks twice a second and the file only grows. */
  let days: Map<string, Set<string>> | undefined;

  /** Only a sample may begin a ledger, or replace one that can't be read. */
  async function sample(triesLeft = SAMPLE_TRIES): Promise<void> {
    check(current(), 'stopped');
    check(triesLeft > 0, 'ledger-write-failed');
    const bytes = fileBytes(file);
    const sampled = await sampleOnThread({ root, deviceId: deviceId(), bytes });
    check(current(), 'stopped');
    if (bytes && sampled.wasInvalid)
      createFileOnce(join(root, `intranet-usage.invalid-${hash('sha256', bytes)}.json`), bytes);
    // A report may have been prepared or answered meanwhile.
    if (!publishIfUnchanged(file, bytes, sampled.text)) return sample(triesLeft - 1);
    days = sampled.days;
  }

  function update<T>(change: (ledger: Ledger) => T): T {
    check(current(), 'stopped');
    const bytes = fileBytes(file);
    const ledger = bytes && decode(bytes, deviceId());
    check(ledger, 'ledger-invalid');
    const result = change(ledger);
    check(publishIfUnchanged(file, bytes, encode(ledger)), 'ledger-write-failed');
    days = pendingDays(ledger);
    return result;
  }

  return { sample, update, pendingReportDays: (serial: string) => days && (days.get(serial)?.size ?? 0) };
}
