import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { enginePaths } from '../../profile-paths/index.ts';
import { noticeOf, type Tell } from './notices.ts';

const NOT_WALKED = ['node_modules', '.git'];

interface PycachePurge {
  removed: number;
  survived: string[];
}

/** Removes compiled Python below `root`: old bytecode can shadow the sources that were just installed. */
export async function purgePycache(root: string): Promise<PycachePurge> {
  const found: string[] = [];
  const waiting = [root];
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []); // not ours to read
    for (const { name } of entries.filter((entry) => entry.isDirectory())) {
      if (name === '__pycache__') found.push(join(folder, name));
      else if (!NOT_WALKED.includes(name)) waiting.push(join(folder, name));
    }
  }
  for (const folder of found) await rm(folder, { recursive: true, force: true }).catch(() => {}); // a survivor, below
  const survived = found.filter((folder) => existsSync(folder));
  const removed = found.length - survived.length;
  if (removed > 0) console.log(`[I-56] purged ${removed} __pycache__ dir(s) under ${root}`);
  if (survived.length > 0) {
    console.warn(
      `[I-212] ${survived.length} __pycache__ dir(s) survived the purge under ${root}; stale bytecode can shadow the freshly extracted .py. First: ${survived[0]}`,
    );
  }
  return { removed, survived };
}

/** Tries once more what the first purge left, and tells the user of what still stays. Never fails a run. */
export async function resweepAndReportPycache(first: PycachePurge, tell: Tell): Promise<void> {
  if (first.survived.length === 0) return;
  const { survived } = await purgePycache(enginePaths.OSTREL_REPO);
  if (survived.length === 0) return;
  console.error(
    `[I-212] stale bytecode could not be removed (${survived.length} dir(s)); the backend may fail to import newly added symbols. Close other programs holding ${enginePaths.OSTREL_REPO} (antivirus / editor / another Ostrel) and run 修复安装.`,
  );
  tell(noticeOf('bytecode-left', `${survived.slice(0, 3).join('\n')}\n`));
}
