import { readFile, realpath } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type CoreIssue, fixedCoreIssues } from '../../../shared/engine/diagnostics.ts';
import { fieldsOf, jsonOf, listOf } from '../../../shared/record.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { digest } from '../../shared-files/index.ts';

const CHECKER = 'check-core-deps.py';

/** The script that looks at the engine's packages, in the one form that this build vouches for. */
export async function coreDependencyGate(resourceFolders: string[]): Promise<string | undefined> {
  for (const folder of resourceFolders) {
    try {
      const gate = JSON.parse(await readFile(join(folder, 'core-dependency-gate.json'), 'utf8'));
      if (gate?.schemaVersion !== 1 || !/^[0-9a-f]{64}$/.test(gate.sha256)) continue;
      const shipped = join(folder, CHECKER);
      if ((await sha256(shipped)) !== gate.sha256) continue;
      const installed = join(enginePaths.OSTREL_REPO, 'scripts', CHECKER);
      return (await sha256(installed).catch(() => '')) === gate.sha256 ? installed : shipped;
    } catch {
      // Whatever is wrong with this folder, the next one may do.
    }
  }
  return undefined;
}

const sha256 = async (file: string) => digest(await readFile(file));

export interface CoreReport {
  passed: boolean;
  complete: boolean;
  issues: CoreIssue[];
  /** Proved to be missing from the engine's own environment. */
  missing?: 'missing_distribution' | 'missing_module';
}

const UNREADABLE: CoreIssue[] = [{ category: 'probe_report_failure' }];
const UNFINISHED = /^(?:deadline_exceeded|import_timeout|probe_.*)$/;

/** What the checker printed, as far as it is about this installation. */
export async function decodeCoreReport(stdout: string): Promise<CoreReport> {
  const report = fieldsOf(jsonOf(stdout));
  if (report.schemaVersion !== 1 || !Array.isArray(report.errors))
    return { passed: false, complete: false, issues: UNREADABLE };
  const { ok, errors, warnings, prefix, projectFile } = report;
  const sameTarget =
    (await isSamePlace(prefix, enginePaths.OSTREL_VENV)) &&
    (await isSamePlace(projectFile, join(enginePaths.OSTREL_REPO, 'pyproject.toml')));
  let issues = fixedCoreIssues([...errors, ...listOf(warnings)]);
  const missing = issues.find(({ category }) => category === 'missing_distribution' || category === 'missing_module');
  if (issues.length === 0 && (ok !== true || errors.length > 0 || !sameTarget)) issues = UNREADABLE;
  return {
    passed: sameTarget && ok === true && errors.length === 0,
    complete: sameTarget && typeof ok === 'boolean' && !issues.some(({ category }) => UNFINISHED.test(category)),
    issues,
    ...(sameTarget && ok === false && missing && { missing: missing.category as NonNullable<CoreReport['missing']> }),
  };
}

async function isSamePlace(one: unknown, other: string): Promise<boolean> {
  if (typeof one !== 'string') return false;
  const [a, b] = await Promise.all([one, other].map((path) => realpath(path).catch(() => resolve(path))));
  return a === b;
}
