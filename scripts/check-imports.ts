/**
 * Holds the direction of imports, the subsystems' doors, that no files need each other in a circle, even for types, that
 * every export has a use, that programs get the proxy, that nobody ends an engine at work, that nothing typed is lost
 * unasked, that every channel is served, and that class names don't clash.
 */
import { globSync, readFileSync } from 'node:fs';
import { join, posix, sep } from 'node:path';
import { requestChannels } from '../src/bridge/index.ts';
import { classClashes } from './imports/class-names.ts';
import { endFault } from './imports/ends.ts';
import { lossFault } from './imports/losses.ts';
import { readModule } from './imports/module-text.ts';
import { programFault } from './imports/programs.ts';
import { type Import, importCircles, importFault, isForTests } from './imports/rules.ts';
import { unservedChannels } from './imports/unserved.ts';
import { unusedExports } from './imports/unused.ts';

const SOURCES = join(import.meta.dirname, '../src');
// Enough for formatted code, and the formatter has run before this.
const STATEMENT = /^(?:import|export)(?: type)?\s(?:[\w\s{},*$]+\sfrom\s)?'(\.[^'?]+)[^']*';/gm;
const ON_DEMAND = /\bimport\(\s*'(\.[^']+)'/g;

function importsOf(from: string, text: string): Import[] {
  const found = (path = '', eager = false) => ({ from, to: posix.join(posix.dirname(from), path), eager });
  return [
    ...text.matchAll(STATEMENT).map(([, path]) => found(path, true)),
    ...text.matchAll(ON_DEMAND).map(([, path]) => found(path, false)),
  ];
}

const read = (pattern: string) =>
  globSync(pattern, { cwd: SOURCES }).map((file): [file: string, text: string] => [
    file.replaceAll(sep, '/'),
    readFileSync(join(SOURCES, file), 'utf8'),
  ]);
const sources = read('**/*.{ts,tsx}');
const around = read('../{*.config,{peers,scripts,tests}/**/*}.ts');
const imports = sources.flatMap(([file, text]) => importsOf(file, text));
const modules = new Map(
  [...sources, ...around].map(([path, text]) => {
    const file = posix.join('src', path);
    return [file, readModule(file, text)];
  }),
);
const faults = [
  ...imports.flatMap((one) => {
    const fault = importFault(one);
    return fault ? [`src/${one.from} imports ${one.to}: ${fault}`] : [];
  }),
  ...sources.flatMap(([file, text]) => {
    const faults = isForTests(file) ? [] : [programFault, endFault, lossFault].map((find) => find(file, text));
    return faults.flatMap((fault) => (fault ? [`src/${file} ${fault}`] : []));
  }),
  ...importCircles(imports).map((circle) => `A circle: ${circle.join(' → ')}`),
  ...unusedExports(modules, (file) => isForTests(file) || /^(peers|tests)\//.test(file)).map(
    ({ file, name }) => `${file} exports ${name}, which at most a test takes from there`,
  ),
  ...unservedChannels(
    Object.keys(requestChannels),
    sources.filter(([file]) => file.startsWith('main/') && !isForTests(`src/${file}`)).map(([, text]) => text),
  ).map((channel) => `src/bridge names the channel ${channel}, and nothing in src/main serves it`),
  ...classClashes(
    read('renderer/**/*.css'),
    sources.filter(([file]) => file.endsWith('.tsx') && !isForTests(`src/${file}`)),
  ),
];
for (const fault of faults) console.error(fault);
if (faults.length > 0) process.exitCode = 1;
