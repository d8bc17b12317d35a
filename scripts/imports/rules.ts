/** Which file may import which. Paths are relative to `src`, with forward slashes. */

export interface Import {
  from: string;
  to: string;
  /** Written at the file's top, be it for types alone; `import()` loads its target later. */
  eager: boolean;
}

const MAY_IMPORT: Record<string, readonly string[]> = {
  shared: [],
  platform: ['shared'],
  bridge: ['shared', 'platform'],
  main: ['shared', 'platform', 'bridge'],
  renderer: ['shared', 'bridge'],
};

/** The ground floor of `main`, from the bottom up: a room knows those before it, and nothing that stands on it. */
const GROUND_FLOOR = [
  'roots',
  'profile-paths',
  'processes',
  'shared-files',
  'box-manifest',
  'engine-files',
  'engine-state',
  'model-library',
];

/** The first module of each process loads its parts one by one, in an order that matters. */
const ENTRIES = ['main/main.ts', 'renderer/main.tsx'];

export const isForTests = (file: string) => /\.(test|fixture)\.tsx?$/.test(file);

/** Whether `room` stands on this one, which therefore must not know it. */
function standsOn(ground = '', room = ''): boolean {
  const floor = GROUND_FLOOR.indexOf(ground);
  return floor >= 0 && !GROUND_FLOOR.slice(0, floor + 1).includes(room);
}

/** Why this import is not allowed; undefined when it is. */
export function importFault({ from, to }: Import): string | undefined {
  const [fromLayer = '', fromFolder] = from.split('/');
  const [layer = '', folder, ...inside] = to.split('/');
  if (isForTests(to) && !isForTests(from)) return 'only tests may import what is made for tests';
  if (layer === '..') return isForTests(from) ? undefined : 'the application imports nothing outside src';
  if (layer !== fromLayer)
    return MAY_IMPORT[fromLayer]?.includes(layer) ? undefined : `${fromLayer} may not import ${layer}`;
  if (layer === 'main' && standsOn(fromFolder, folder) && !isForTests(from))
    return `main/${fromFolder} lies below main/${folder}`;
  const entersSubsystem = (layer === 'main' || layer === 'renderer') && inside.length > 0 && folder !== fromFolder;
  if (!entersSubsystem || inside.join('/') === 'index.ts' || isForTests(from) || ENTRIES.includes(from)) return;
  return `call ${layer}/${folder} through its index.ts`;
}

/** Circles of files that need each other, each as the way round. At least one of every knot is named. */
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
