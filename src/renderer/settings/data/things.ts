import type { Difference, ImportLine } from '../../../shared/engine/backup.ts';

/** What has one name on a line of the question: a host that several settings name is one thing. */
export interface Thing {
  name: string;
  differences: Difference[];
  /** The backup has nothing of it. */
  isMissing: boolean;
}

export function thingsOn(line: ImportLine, differences: readonly Difference[]): Thing[] {
  const named = Map.groupBy(
    differences.filter((it) => it.line === line),
    ({ name }) => name,
  );
  return [...named].map(([name, all]) => ({
    name,
    differences: all,
    isMissing: all.every(({ isMissing }) => isMissing),
  }));
}
