/** The program of the thread that takes one sample: the tables are long, and the folders many. It writes nothing. */
import { parentPort, workerData } from 'node:worker_threads';
import { accumulate } from './accumulate.ts';
import { collectUsageProfiles } from './collect.ts';
import { decode, encode, fresh } from './document.ts';
import { pendingDays } from './outbox.ts';

export interface SampleTask {
  root: string;
  deviceId: string;
  /** The ledger's file as it is now. */
  bytes?: Uint8Array;
}

export type Sampled = ReturnType<typeof takeSample>;

function takeSample({ root, deviceId, bytes }: SampleTask) {
  const stored = bytes && decode(bytes, deviceId);
  const ledger = stored ?? fresh(deviceId);
  accumulate(ledger, collectUsageProfiles(root), new Date().toISOString());
  return { text: encode(ledger), days: pendingDays(ledger), wasInvalid: Boolean(bytes && !stored) };
}

parentPort?.postMessage(takeSample(workerData));
