/** How fast Quorvel is, beside what can't be beaten on the same machine: all figures of a row come from one run. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { type Measured, show } from './bench/measured.ts';

const PARTS = ['launch', 'chat', 'dashboard', 'gateway', 'history'];

/** In a process of its own: each part has its own engine home, and none finds another's memory or caches. */
async function measure(part: string): Promise<Measured[]> {
  const child = fork(join(import.meta.dirname, 'bench', `${part}.ts`));
  const rows: Measured[] = [];
  child.on('message', (measured) => rows.push(...(measured as Measured[])));
  await once(child, 'exit');
  if (rows.length === 0) process.exitCode = 1; // it said why itself
  return rows;
}

const rows: Measured[] = [];
for (const part of process.argv.length > 2 ? process.argv.slice(2) : PARTS) rows.push(...(await measure(part)));
show(rows);
