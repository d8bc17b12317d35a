import { hostname, release, type } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import type { BoxSnapshot } from '../../../shared/boxes/snapshot.ts';
import { readSharedBox } from '../../box-manifest/index.ts';
import { getArtifactCapabilities } from '../../roots/index.ts';
import { readSharedSkillSnapshot, type SharedSkillSnapshot } from '../skills/state.ts';
import { deviceIdForBoxes } from '../sync/device-id.ts';
import { withTimeLimit } from '../wire/http.ts';
import { BOX_CLIENT_VERSION } from '../wire/protocol.ts';
import { addOnce, beijingDate, keyOf, sum } from './document.ts';
import { exchangeReport, type UsageReportResult } from './exchange.ts';
import { createUsageLedger } from './ledger.ts';

const SAMPLE_MS = 600_000;
const HOUR_MS = 3_600_000;
const EXCHANGE_MS = 15_000;
const QUIT_MS = 5000;
const LONGEST_TIMER_MS = 2 ** 31 - 1;

interface UsageRuntimeOptions {
  root: string;
  current(): boolean;
  /** The boxes that get no more reports, by serial and address; it outlives the runtime. */
  blocked: Set<string>;
  synchronize(): Promise<unknown>;
  onReport(result: UsageReportResult): void;
}

export type UsageRuntime = ReturnType<typeof createUsageRuntime>;

function usageDevice() {
  const system = process.platform === 'win32' ? 'win' : process.platform === 'linux' ? 'uos' : 'mac';
  const variant = getArtifactCapabilities().distribution === 'online' ? 'online' : `offline-${system}`;
  return { hostname: hostname(), os: `${type()} ${release()}`, clientVersion: BOX_CLIENT_VERSION, variant };
}

/** Samples, synchronises and reports by the clock, from now until it is stopped. Nothing of it throws. */
export function createUsageRuntime(options: UsageRuntimeOptions) {
  const { root, blocked } = options;
  const stopping = new AbortController();
  const current = () => !stopping.signal.aborted && options.current();
  const deviceId = () => deviceIdForBoxes(root, current);
  const ledger = createUsageLedger(root, deviceId, current);
  const now = () => new Date().toISOString();
  let skills: { seen: string; snapshot: SharedSkillSnapshot } | undefined;
  let sampling = Promise.resolve();
  let reporting: Promise<void> | undefined;
  /** The box took the last report whole, but more is waiting. */
  let isBehind = false;
  const timers = [setInterval(sample, SAMPLE_MS).unref(), setInterval(options.synchronize, HOUR_MS).unref()];
  let reportTimer = setInterval(report, HOUR_MS).unref();

  async function sampleOnce(): Promise<void> {
    // Without a box there is nothing to count, and nobody's profiles are walked for it.
    const box = current() && readSharedBox(root);
    if (!box) return;
    await ledger.sample();
    const snapshot = readSharedSkillSnapshot(root, box.serialNumber);
    const seen = JSON.stringify(snapshot);
    if (snapshot && seen !== skills?.seen) skills = { seen, snapshot: { ...snapshot, observedAt: now() } };
  }

  /** One after the other: older counters published over newer ones would be counted again. */
  function sample(): Promise<void> {
    sampling = sampling.then(sampleOnce).catch(() => {}); // The next one counts what this one missed.
    return sampling;
  }

  /** Counts what was spent, and then lets `work` replace the profile's counters. The past that they bring isn't counted. */
  function countBefore<T>(profile: string, work: () => Promise<T>): Promise<T> {
    const done = sample().then(() => {
      try {
        ledger.update(({ profiles }) => delete profiles[profile]);
      } catch {
        // Nothing was counted so far, or the next sample begins a new ledger.
      }
      return work();
    });
    // No sample comes in between: half of the new counters would pass for usage.
    sampling = done.then(
      () => {},
      () => {},
    );
    void sample(); // From here on the new counters tell of use.
    return done;
  }

  async function reportOnce(): Promise<UsageReportResult | undefined> {
    isBehind = false;
    await sampling;
    const box = current() && readSharedBox(root);
    if (!box) return undefined;
    const { address, serialNumber: serial } = box;
    // Whoever refuses the hello hasn't said who it is: the box may be elsewhere by now.
    const refuser = keyOf(serial, address);
    if (blocked.has(refuser)) return { status: 'blocked' };
    const request = { serial, now: now(), device: usageDevice(), snapshot: skills?.snapshot };
    const result = await withTimeLimit(stopping.signal, EXCHANGE_MS, (signal) =>
      exchangeReport(ledger, { address, deviceId: deviceId(), signal }, request),
    );
    if (result.status === 'blocked') blocked.add(refuser);
    isBehind = result.status === 'sent' && Boolean(ledger.pendingReportDays(serial));
    return result;
  }

  function report(): Promise<void> {
    reporting ??= reportOnce()
      .catch((): UsageReportResult => ({ status: 'failed' })) // It stays in the outbox.
      .then((result) => {
        reporting = undefined;
        if (!result || !current()) return;
        options.onReport(result);
        if (!result.reportIntervalSec) return;
        clearInterval(reportTimer);
        reportTimer = setInterval(report, Math.min(result.reportIntervalSec * 1000, LONGEST_TIMER_MS)).unref();
      });
    return reporting;
  }

  /** Reports all that was spent until now, and waits no longer than this for the box. */
  async function reportWithin(ms: number): Promise<void> {
    const last = (async () => {
      // Neither a report that is under way nor one that is sent again knows of the last sample.
      await Promise.all([reporting, sample()]);
      await report();
      if (isBehind) await report();
    })();
    const timeUp = wait(ms, undefined, { signal: stopping.signal }).catch(() => {}); // A stop ends it early.
    await Promise.race([last, timeUp]);
  }

  function stop(): void {
    stopping.abort();
    for (const timer of [...timers, reportTimer]) clearInterval(timer);
  }

  function recordMcpConflicts({ box: { serialNumber: serial }, mcpServers = [] }: BoxSnapshot): void {
    const names = new Set(
      mcpServers.filter((row) => row.state === 'conflict' && row.code === 'mcp-config-conflict').map((row) => row.name),
    );
    const total = { serial, date: beijingDate(now()), type: 'mcp-config-conflict' };
    const key = keyOf(serial, total.date, total.type);
    void sample()
      .then(() => {
        if (names.size === 0 || readSharedBox(root)?.serialNumber !== serial) return;
        ledger.update(({ errors, pending }) => {
          errors[key] = { ...total, count: sum(errors[key]?.count ?? 0, names.size) };
          addOnce(pending.errors, key);
        });
      })
      .catch(() => {}); // The conflict stays, and the next synchronisation counts it.
  }

  return {
    sample,
    countBefore,
    report,
    reportWithin,
    stop,
    recordMcpConflicts,
    pendingReportDays: ledger.pendingReportDays,
    async finish(): Promise<void> {
      await reportWithin(QUIT_MS);
      stop();
    },
  };
}
