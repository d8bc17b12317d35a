import { type BrowserProcessRow, createOwnership, type OwnershipOptions, sameProcess } from './ownership.ts';

export interface BrowserRetirementResult {
  clean: boolean;
  /** Browsers, without their children. */
  matched: number;
  signalled: number[];
  survivors: number[];
  unverified: number;
}

/** What the stop needs of the system. Null means that it can't be told. */
export interface BrowserProcessOps {
  snapshot(deadline: number, captured: BrowserProcessRow[]): Promise<BrowserProcessRow[] | null>;
  inspect(pid: number, deadline: number): Promise<BrowserProcessRow | 'dead' | null>;
  signal(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void;
  sleep(ms: number): Promise<unknown>;
  now(): number;
}

/** On Windows each look at the machine's processes takes seconds, and up to six are needed. */
const BUDGET_MS = 20_000;
const ROUNDS = 4;

/** Ends the browsers of these folders with their children. Each is proved anew right before it gets a signal. */
export async function stopOwnedBrowserSnapshot(
  folders: readonly string[],
  ops: BrowserProcessOps,
  { budgetMs = BUDGET_MS, ...options }: OwnershipOptions & { budgetMs?: number },
): Promise<BrowserRetirementResult> {
  const { capture, captured, browsers, unknown } = createOwnership(folders, options);
  const deadline = ops.now() + budgetMs;
  const left = () => deadline - ops.now();
  const gone = new Set<number>();
  const signalled = new Set<number>();
  const survivors: number[] = [];

  async function inTime<T>(step: () => T | Promise<T>): Promise<T> {
    const late = new Error('browser-retirement-budget');
    if (left() < 1) throw late;
    const expiry = Promise.withResolvers<never>();
    const timer = setTimeout(expiry.reject, Math.ceil(left()), late);
    const result = await Promise.race([Promise.try(step), expiry.promise]).finally(() => clearTimeout(timer));
    if (left() < 1) throw late;
    return result;
  }

  const pause = (ms: number) => inTime(() => ops.sleep(Math.max(1, Math.min(ms, left()))));

  async function refresh(): Promise<void> {
    const rows = await inTime(() => ops.snapshot(deadline, [...captured.values()]));
    if (!rows) throw new Error('browser-inventory-unavailable');
    capture(rows);
  }

  async function isOwned(row: BrowserProcessRow): Promise<boolean> {
    const now = await inTime(() => ops.inspect(row.pid, deadline));
    if (now === 'dead' || (now && now.start !== row.start)) {
      gone.add(row.pid);
      if (now === 'dead') unknown.delete(row.pid); // caught in the middle of its end, it looked like another
      return false;
    }
    if (!now || !sameProcess(row, now)) {
      unknown.add(row.pid);
      return false;
    }
    unknown.delete(row.pid);
    gone.delete(row.pid);
    return true;
  }

  /** Children before their parents. */
  async function signalAll(signal: 'SIGTERM' | 'SIGKILL'): Promise<void> {
    for (const row of [...captured.values()].reverse().sort((one, other) => other.start - one.start)) {
      if (!(await isOwned(row))) continue;
      await inTime(() => ops.signal(row.pid, signal));
      signalled.add(row.pid);
    }
  }

  async function stillOwned(): Promise<number[]> {
    await refresh();
    const owned: number[] = [];
    for (const row of captured.values()) if (await isOwned(row)) owned.push(row.pid);
    return owned;
  }

  const notGone = () => [...captured.keys()].filter((pid) => !gone.has(pid)).length;
  let unproved = 0;
  try {
    await refresh();
    if (captured.size > 0) {
      await signalAll('SIGTERM');
      await pause(200);
      for (let round = 0; round < ROUNDS; round++) {
        await stillOwned();
        if (notGone() === 0) break;
        await signalAll('SIGKILL');
        await pause(100);
      }
      survivors.push(...(await stillOwned()));
    }
  } catch {
    unproved = Math.max(1, notGone()); // out of time, no inventory, or a refused signal
  }

  const unverified = unknown.size + unproved;
  const clean = survivors.length === 0 && unverified === 0;
  return { clean, matched: browsers.size, signalled: [...signalled], survivors, unverified };
}
