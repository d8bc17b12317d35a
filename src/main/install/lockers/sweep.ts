import type { LockerMachine } from './machine.ts';
import type { Refuse } from './refusal.ts';
import type { LockerRules, ProcessRow } from './rules.ts';

/** What one cleanup works with. */
export interface Sweep {
  machine: LockerMachine;
  rules: LockerRules;
  refuse: Refuse;
}

/** How one platform lists and ends processes. */
export interface ProcessControl {
  /** All processes, or the one with this pid if it runs. Rejects when they can't be told. */
  snapshot(sweep: Sweep, pid?: number): Promise<ProcessRow[]>;
  /** Rejects when one of the `roots` can't be signalled, or outlives the deadline. */
  retire(sweep: Sweep, roots: ProcessRow[], all: ProcessRow[]): Promise<void>;
}

export const EXIT_LIMIT_MS = 5000;
export const POLL_MS = 100;
