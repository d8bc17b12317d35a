/** Something in a profile's engine files that will make it fail. */
export interface ConfigHealthIssue {
  code: string;
  severity: 'error' | 'warning' | 'info';
  message: string;
  detail: string;
  locations: string[];
  autoFixable: boolean;
  fixDescription?: string;
  fixLocation?: string;
  /** Goes back unchanged with the request to mend the issue. */
  context?: Record<string, string>;
}

export interface ConfigHealthReport {
  /** Milliseconds since the epoch. */
  ranAt: number;
  profile: string;
  issues: ConfigHealthIssue[];
  summary: { errors: number; warnings: number; infos: number };
}

export interface ConfigFixResult {
  ok: boolean;
  /** In the user's language. */
  message: string;
}

/** One fix that was applied. */
export interface ConfigFixRecord {
  ts: number;
  issueCode: string;
  action: 'autofix';
  /** A key of `.env`, or the place in `config.yaml`. */
  from: string;
  /** A key of `.env`, or the file's path. */
  to: string;
  profile: string;
  valueMasked: string;
}
