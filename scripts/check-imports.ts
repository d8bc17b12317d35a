/** Holds the direction of imports, the subsystems' doors, and that no files need each other in a circle, even for types. */
import { globSync, readFileSync } from 'node:fs';
import { join, posix, sep } from 'node:path';
import { type Import, importCircles, importFault } from './imports/rules.ts';

const SOURCES = join(import.meta.dirname, '../src');
// Enough for formatted code, and the formatter has run before this.
const STATEMENT = /^(?:import|export)(?: type)?\s(?:[\w\s{},*$]+\sfrom\s)?'(\.[^'?]+)[^']*';/gm;
const ON_DEMAND = /\bimport\(\s*'(\.[^']+)'/g;

function importsOf(from: string): Import[] {
  const text = readFileSync(join(SOURCES, from), 'utf8');
  const found = (path = '', eager: boolean) => ({ from, to: posix.join(posix.dirname(from), path), eager });
  return [
    ...text.matchAll(STATEMENT).map(([, path]) => found(path, true)),
    ...text.matchAll(ON_DEMAND).map(([, path]) => found(path, false)),
  ];
}

const imports = globSync('**/*.{ts,tsx}', { cwd: SOURCES }).flatMap((file) => importsOf(file.replaceAll(sep, '/')));
const faults = [
  ...imports.flatMap((one) => {
    const fault = importFault(one);
    return fault ? [`src/${one.from} imports ${one.to}: ${fault}`] : [];
  }),
  ...importCircles(imports).map((circle) => `A circle: ${circle.join(' → ')}`),
];
for (const fault of faults) console.error(fault);
if (faults.length > 0) process.exitCode = 1;
