/** Which file may import which. Paths are relative to `src`, with forward slashes. */

export interface Import {
  from: string;
  to: string;
  /** The target is loaded before the importer runs: not for types alone, nor for `import()`. */
  eager: boolean;
}

const MAY_IMPORT: Record<string, readonly string[]> = {
  shared: [],
  platform: ['shared'],
  bridge: ['shared', 'platform'],
  main: ['shared', 'platform', 'bridge'],
  renderer: ['shared', 'bridge'],
};

/** The first module of each process loads its parts one by one, in an order that matters. */
const ENTRIES = ['main/main.ts', 'renderer/main.tsx'];

const isForTests = (file: string) => /\.(test|fixture)\.tsx?$/.test(file);

/** Why this import is not allowed; undefined when it is. */
export function importFault({ from, to }: Import): string | undefined {
  const [fromLayer = '', fromFolder] = from.split('/');
  const [layer = '', folder, ...inside] = to.split('/');
  if (isForTests(to) && !isForTests(from)) return 'only tests may import what is made for tests';
  if (layer === '..') return isForTests(from) ? undefined : 'the application imports nothing outside src';
  if (layer !== fromLayer)
    return MAY_IMPORT[fromLayer]?.includes(layer) ? undefined : `${fromLayer} may not import ${layer}`;
  const entersSubsystem = (layer === 'main' || layer === 'renderer') && inside.length > 0 && folder !== fromFolder;
  if (!entersSubsystem || inside.join('/') === 'index.ts' || isForTests(from) || ENTRIES.includes(from)) return;
  return `call ${layer}/${folder} through its index.ts`;
}

/** Circles of files that load each other, each as the way round. At least one of every knot is named. */
export function importCircles(imports: readonly Import[]): string[][] {
  const loads = Map.groupBy(
    imports.filter(({ eager }) => eager),
    ({ from }) => from,
  );
  const circles: string[][] = [];
  const seen = new Set<string>();
  const visit = (file: string, way: string[]) => {
    if (way.includes(file)) circles.push([...way.slice(way.indexOf(file)), file]);
    if (seen.has(file)) return;
    seen.add(file);
    for (const { to } of loads.get(file) ?? []) visit(to, [...way, file]);
  };
  for (const file of loads.keys()) visit(file, []);
  return circles;
}
