import { fieldsOf, jsonOf } from '../record.ts';

/**
 * The words in which problems of the engine's installation leave the main process: for logs, status files and the
 * interface. Everything passes through the checks here; what isn't in a list is dropped, never handed on as free text.
 */

const UPDATE_PHASES = ['pre-install', 'post-install'] as const;
const UPDATE_COMPONENTS = [
  'desktop-inventory',
  'dashboard-retirement',
  'gateway-retirement',
  'program-lockers',
  'version-stamp',
  'engine-startup',
] as const;
const UPDATE_CAUSES = [
  'exclusive',
  'query-failed',
  'budget-exhausted',
  'invalid-output',
  'identity-unavailable',
  'not-running',
  'owned',
  'legacy-adopted',
  'owner-alive',
  'owner-unknown',
  'other-desktop-alive',
  'pid-record-invalid',
  'pid-reused',
  'profile-mismatch',
  'home-mismatch',
  'port-owner-mismatch',
  'foreign-port-occupied',
  'ownership-drift',
  'probe-timeout',
  'adoption-race',
  'retirement-unverified',
  'write-failed',
  'readback-mismatch',
  'program-missing',
  'start-failed',
] as const;

/** Names a problem of an install or update run. */
export interface BackendUpdateDiagnostic {
  phase: (typeof UPDATE_PHASES)[number];
  component: (typeof UPDATE_COMPONENTS)[number];
  cause: (typeof UPDATE_CAUSES)[number];
}

const CORE_ISSUE_CATEGORIES = [
  'missing_interpreter',
  'missing_entrypoint',
  'missing_helper',
  'missing_distribution',
  'missing_module',
  'wrong_environment',
  'bootstrap_failure',
  'unmapped_core',
  'foreign_distribution',
  'version_mismatch',
  'import_timeout',
  'import_timeout_recovered',
  'blocked_side_effect',
  'import_failure',
  'foreign_module',
  'unproven_module_origin',
  'deadline_exceeded',
  'contract_failure',
  'probe_temp_failure',
  'probe_cleanup_failure',
  'probe_report_failure',
  'probe_spawn_failure',
  'probe_worker_failure',
  'probe_exit_failure',
  'probe_timeout',
  'probe_tree_failure',
  'probe_process_failure',
  'mixed_tree',
] as const;
const DIAGNOSTIC_ERRNOS = [
  'ENOENT',
  'EACCES',
  'EPERM',
  'ENOTDIR',
  'ENOEXEC',
  'EAGAIN',
  'ENOMEM',
  'EMFILE',
  'ENFILE',
] as const;

export type CoreIssueCategory = (typeof CORE_ISSUE_CATEGORIES)[number];
export type DiagnosticErrno = (typeof DIAGNOSTIC_ERRNOS)[number];

/** One finding of the engine's self-check. */
export interface CoreIssue {
  category: CoreIssueCategory;
  distribution?: string;
  module?: string;
  errno?: DiagnosticErrno;
}

export interface CoreDiagnostic {
  schemaVersion: 1;
  status: 'pass' | 'warn';
  exitCode: number | null;
  issues: CoreIssue[];
}

/** What the interface shows of the engine's health. */
export interface BackendSelfCheck {
  state: 'unknown' | 'running' | 'complete' | 'incomplete';
  issues: CoreIssue[];
  /** What is known about the engine starting since it was last replaced. */
  startup: 'unknown' | 'started' | 'failed';
  /** Variables of the application that may lead Python astray. */
  environment?: string[];
}

/** A line of text that carries a `CoreDiagnostic` begins so. */
export const CORE_DIAGNOSTIC_PREFIX = 'QUORVEL_CORE_DIAGNOSTIC=';

const ISSUE_NAME = /^(?!sk-)\w[\w.-]{0,95}$/i;

export function fixedBackendUpdateDiagnostic(value: unknown): BackendUpdateDiagnostic | undefined {
  const { phase, component, cause } = fieldsOf(value);
  return isOneOf(UPDATE_PHASES, phase) && isOneOf(UPDATE_COMPONENTS, component) && isOneOf(UPDATE_CAUSES, cause)
    ? { phase, component, cause }
    : undefined;
}

/** The readable findings of a list, each once. */
export function fixedCoreIssues(values: unknown): CoreIssue[] {
  if (!Array.isArray(values)) return [];
  const issues = new Map<string, CoreIssue>();
  for (const value of values) {
    const { category, distribution, module, errno } = fieldsOf(value);
    if (!isOneOf(CORE_ISSUE_CATEGORIES, category)) continue;
    const issue: CoreIssue = { category };
    if (isIssueName(distribution)) issue.distribution = distribution;
    if (isIssueName(module)) issue.module = module;
    if (isOneOf(DIAGNOSTIC_ERRNOS, errno)) issue.errno = errno;
    const key = JSON.stringify(issue);
    if (!issues.has(key)) issues.set(key, issue);
  }
  return [...issues.values()];
}

export function fixedDiagnosticErrno(value: unknown): DiagnosticErrno | undefined {
  return isOneOf(DIAGNOSTIC_ERRNOS, value) ? value : undefined;
}

export function parseCoreDiagnostic(line: string): CoreDiagnostic | null {
  if (!line.startsWith(CORE_DIAGNOSTIC_PREFIX)) return null;
  // An ordinary line may happen to begin so.
  const { schemaVersion, status, exitCode, issues } = fieldsOf(jsonOf(line.slice(CORE_DIAGNOSTIC_PREFIX.length)));
  if (schemaVersion !== 1 || (status !== 'pass' && status !== 'warn') || !Array.isArray(issues)) return null;
  if (exitCode !== null && !Number.isSafeInteger(exitCode)) return null;
  return { schemaVersion, status, exitCode: exitCode as number | null, issues: fixedCoreIssues(issues) };
}

const isOneOf = <T extends string>(words: readonly T[], value: unknown): value is T => words.includes(value as T);
const isIssueName = (value: unknown): value is string => typeof value === 'string' && ISSUE_NAME.test(value);
