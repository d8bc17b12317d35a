import { collectDescendants } from './kill-tree.ts';
import { DESCENDANTS, runOwnershipPython } from './ownership-python.ts';
import { listProcesses } from './process-table.ts';

/** All that a process has started, and what those have; also none when that can't be told. */
export async function descendantsOf(pid: number): Promise<number[]> {
  if (process.platform !== 'win32') return collectDescendants([pid], (await listProcesses()) ?? []);
  // A list of parents alone misleads there: an orphan keeps naming its parent, whose pid is soon another's.
  return JSON.parse((await runOwnershipPython(DESCENDANTS, [String(pid)])) || '[]');
}
