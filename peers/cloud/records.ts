import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';

export interface Account {
  accountId: string;
  phone: string;
  installs: string[];
  deleted?: true;
}

/** All that the service remembers. A test may change it while the service runs. */
export interface Records {
  /** Whether the managed relay is switched on, for everybody. */
  relay: string;
  loginPolicy: string;
  accounts: Account[];
  /** The account of each session token. */
  sessions: Record<string, string>;
}

const fresh = (): Records => ({ relay: 'on', loginPolicy: 'skip-once', accounts: [], sessions: {} });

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
