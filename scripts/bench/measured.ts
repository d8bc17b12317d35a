/** One row of the bench: our figure beside the one that can't be beaten, both from the same run. */
export interface Measured {
  what: string;
  ours: number;
  /** What the bare minimum takes on this machine at this moment. */
  floor: number;
  unit?: 'ms' | 'MB' | 'frames' | 'elements';
  aim?: Aim;
  /** Why there are no figures. */
  missing?: string;
}

/** How far we may be from the floor: so many times, so much more, or no further than a fixed figure. */
type Aim = { times: number } | { more: number } | { atMost: number };

/** The middle figure of each. They run by turns, so that whatever else the machine does falls on both. */
export async function byTurns(runs: number, ours: () => Promise<number>, floor: () => Promise<number>) {
  const figures: [number, number][] = [];
  for (let run = 0; run < runs; run++) figures.push([await ours(), await floor()]);
  return { ours: middle(figures.map(([it]) => it)), floor: middle(figures.map(([, it]) => it)) };
}

export async function milliseconds(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function middle(figures: number[]): number {
  return figures.toSorted((a, b) => a - b)[figures.length >> 1] ?? Number.NaN;
}

/** Hands the rows to the bench that started this part, or shows them where it runs alone. */
export function report(rows: Measured[]): void {
  if (process.send) process.send(rows);
  else show(rows);
}

export function show(rows: Measured[]): void {
  const table = [['', 'ours', 'floor', 'ratio', 'aim', ''], ...rows.map(columns)];
  const widths = table[0]?.map((_, column) => Math.max(...table.map((row) => row[column]?.length ?? 0))) ?? [];
  for (const row of table) {
    const cells = row.map((text, column) =>
      column ? text.padStart(widths[column] ?? 0) : text.padEnd(widths[0] ?? 0),
    );
    console.log(cells.join('   ').trimEnd());
  }
}

function columns({ what, ours, floor, unit = 'ms', aim, missing }: Measured): string[] {
  if (missing) return [what, '–', '–', '', '', missing];
  const figure = (value: number) => `${value.toFixed(unit === 'ms' && value > 0 && value < 10 ? 1 : 0)} ${unit}`;
  const row = [what, figure(ours), figure(floor), floor > 0 ? (ours / floor).toFixed(2) : ''];
  if (!aim) return [...row, '', ''];
  const [text, limit] = limitOf(aim, floor, unit);
  return [...row, text, ours <= limit ? 'met' : 'MISSED'];
}

function limitOf(aim: Aim, floor: number, unit: string): [text: string, limit: number] {
  if ('times' in aim) return [`${aim.times} times`, floor * aim.times];
  if ('more' in aim) return [`${aim.more} ${unit} more`, floor + aim.more];
  return [`${aim.atMost} ${unit}`, aim.atMost];
}
