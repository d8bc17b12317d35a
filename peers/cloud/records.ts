import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { type Catalog, firstCatalog } from './catalog.ts';
import { noOrganizations, type OrgRecords } from './org-records.ts';

export interface Account {
  accountId: string;
  phone: string;
  installs: string[];
  deleted?: true;
}

export interface Order {
  id: string;
  accountId: string;
  amountFen: number;
  createdAt: number;
  expiresAt: number;
  cancelledAt?: number;
  paid?: true;
}

/** One metered call. */
export interface Usage {
  id: string;
  accountId: string;
  model: string;
  promptTokens: number;
  completionTokens: number;
  cacheTokens: number;
  microYuan: number;
  occurredAt: number;
}

/** All that the service remembers. A test may change it while the service runs. */
export interface Records extends OrgRecords {
  /** Whether the managed relay is switched on, for everybody. */
  relay: string;
  loginPolicy: string;
  catalog: Catalog;
  accounts: Account[];
  /** The account of each session token. */
  sessions: Record<string, string>;
  /** The account of each token that the relay takes. */
  relayTokens: Record<string, string>;
  orders: Order[];
  /** Orders are named by long numbers, which no double holds. */
  numbersAsOrderIds: boolean;
  usage: Usage[];
  /** How far the service's clock is ahead of the machine's. */
  clockShiftMs: number;
}

const fresh = (): Records => ({
  ...noOrganizations(),
  relay: 'on',
  loginPolicy: 'skip-once',
  catalog: firstCatalog(),
  accounts: [],
  sessions: {},
  relayTokens: {},
  orders: [],
  numbersAsOrderIds: false,
  usage: [],
  clockShiftMs: 0,
});

/** Without a file the records last as long as the process. */
export function openRecords(file?: string) {
  const records: Records = { ...fresh(), ...(file && existsSync(file) && JSON.parse(readFileSync(file, 'utf8'))) };
  function save(): void {
    if (!file) return;
    // Trials kill the process that this runs in.
    writeFileSync(`${file}.next`, JSON.stringify(records, null, 2), { mode: 0o600 });
    renameSync(`${file}.next`, file);
  }
  return { records, save };
}
