/** Documents as people write them: every style of YAML, a comment on nearly every line, no two alike. For tests. */
import type { YamlPath } from './nodes.ts';

/**
 * The text is written from the value, so what a reader makes of the text can be held against it.
 */
interface RandomDocument {
  text: string;
  value: Record<string, unknown>;
}

type Random = ReturnType<typeof createRandom>;

/**
 * The same seed gives the same numbers in the same order, so a document can be made again from its
 * seed. Each call moves the shared state on: one more or one less changes all that follows.
 */
export function createRandom(seed: number) {
  let state = seed;
  /** A number from 0 up to the limit. */
  const below = (limit: number): number => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The unsigned shift comes before the remainder, which could be negative otherwise. The limit
    // must be above 0.
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit;
  };
  const pick = <T>(items: readonly T[]): T => items[below(items.length)] as T;
  return { below, pick, chance: (percent: number) => below(100) < percent };
}

/**
 * Many of these need quotes, as they would be read as a number, a comment, a list item or a word
 * for true or null.
 */
const KEYS = [
  'model',
  'base_url',
  'api key',
  '模型',
  'on',
  '010',
  'a#b',
  'x:y',
  "it's",
  'deep',
  'tools',
  'n',
  '~',
  '- z',
];
const SCALARS = [
  null,
  true,
  false,
  0,
  -7,
  8642,
  1.5,
  1e21,
  '',
  'x',
  'yes',
  'n',
  '010',
  '1_000',
  '12:30',
  '中文 # 不是注释',
];
/**
 * Those with line breaks differ in how they end: none, one or several breaks, one for each way a
 * literal block can close.
 */
const TEXTS = [
  'a: b',
  '# no comment',
  'two\nlines\n',
  'kept\n\n\n',
  'no end\nof line',
  "it's",
  '"quoted"',
  ' blanks ',
  '{a}',
  '&a',
  '*a',
  '-',
  '\ttab',
];

/**
 * Depth is what ends the nesting: at 0 only scalars come. Above it, 4 in 10 are mappings, 2 in 10
 * lists and the rest scalars.
 */
export function randomValue(random: Random, depth: number): unknown {
  const kind = depth > 0 ? random.below(10) : 9;
  if (kind < 4) return randomMapping(random, depth - 1);
  if (kind < 6) return Array.from({ length: random.below(4) }, () => randomValue(random, depth - 1));
  return random.pick([...SCALARS, ...TEXTS]);
}

function randomMapping(random: Random, depth: number): Record<string, unknown> {
  // A key drawn twice counts once, so a mapping has up to four fields and no repeated key.
  const keys = new Set(Array.from({ length: random.below(5) }, () => random.pick(KEYS)));
  return Object.fromEntries([...keys].map((key) => [key, randomValue(random, depth)]));
}

export function randomDocument(random: Random): RandomDocument {
  // Neither "first" nor "last" is among the random keys, so the mapping is never empty and both
  // keep their places.
  const value = { first: 1, ...randomMapping(random, 3), last: randomValue(random, 1) };
  const newline = random.chance(15) ? '\r\n' : '\n';
  // Line breaks are replaced after joining, because a single entry may hold some of its own from
  // inside brackets. Those of quoted texts are escaped by then and stay.
  return { text: writer(random)(value).join('\n').replaceAll('\n', newline) + newline, value };
}

/** Every place in a value, and one that isn't there yet in each of its collections. */
export function pathsIn(value: unknown, path: YamlPath = []): YamlPath[] {
  if (typeof value !== 'object' || value === null) return [];
  // The length of a list is the place just past its end. For `{a: [5]}` the paths are a, a/0, a/1
  // and "new key".
  const keys = Array.isArray(value) ? [...value.keys(), value.length] : [...Object.keys(value), 'new key'];
  return keys.flatMap((key) => {
    const below = [...path, key];
    return [below, ...pathsIn((value as Record<string | number, unknown>)[key], below)];
  });
}

function writer(random: Random) {
  let comments = 0;
  // The number goes up only when a comment is written. The semicolon keeps `c1;` from being found
  // within `c12;`.
  const comment = () => (random.chance(70) ? ` # c${comments++};` : '');
  const quoted = (text: string) => JSON.stringify(text);

  function key(name: string): string {
    if (/^[a-z_模型]+$/.test(name) && !['on', 'n'].includes(name)) return random.chance(80) ? name : quoted(name);
    // Single quotes are used only where nothing inside would have to be doubled or folded.
    return random.chance(50) && !/['\n]/.test(name) ? `'${name}'` : quoted(name);
  }

  // In brackets a line may begin anywhere.
  const between = () => random.pick([', ', ' , ', ',\n', ', # c\n    ']);
  // What may stand before the closing bracket, a trailing comma included. Empty collections get
  // none of it, since a comma alone is not valid there.
  const before = () => random.pick(['', ' ', ', ', '\n', ',\n  ']);

  function inline(value: unknown): string {
    if (Array.isArray(value)) return `[${value.map(inline).join(between())}${value.length > 0 ? before() : ''}]`;
    if (typeof value === 'object' && value !== null) {
      const fields = Object.entries(value).map(([name, item]) => `${key(name)}: ${inline(item)}`);
      return `{${fields.join(between())}${fields.length > 0 ? before() : ''}}`;
    }
    if (typeof value === 'string')
      return /^[a-wz]+$/.test(value) && value !== 'yes' && value !== 'n' ? value : quoted(value);
    // Without the point, the number would be read as a text.
    return value === 1e21 ? '1.0e+21' : String(value);
  }

  /** A text over several lines, in the style that keeps its end. */
  function literal(text: string, indent: string): string[] | undefined {
    if (!text.includes('\n') || random.chance(30)) return undefined;
    // The mark follows the end of the text: "+" keeps all breaks, no mark keeps one, "-" keeps
    // none.
    const end = text.endsWith('\n\n') ? '+' : text.endsWith('\n') ? '' : '-';
    // The last break is left to the end of the line itself: "kept\n\n\n" becomes "kept" and two
    // empty lines.
    const lines = text.replace(/\n$/, '').split('\n');
    return [` |${end}${comment()}`, ...lines.map((line) => (line ? indent + line : ''))];
  }

  /** The lines of a value after its key or dash; the first continues the line of that. */
  function node(value: unknown, indent: string, afterDash: boolean): string[] {
    const inner = indent + ' '.repeat(1 + random.below(4));
    if (typeof value === 'string') {
      const lines = literal(value, inner);
      if (lines) return lines;
      if (random.chance(10)) return [comment(), `${inner}${inline(value)}${comment()}`];
    }
    if (value === null && random.chance(60)) return [comment()];
    // Block style can't write an empty collection, so it always goes in brackets.
    const isCollection = typeof value === 'object' && value !== null && Object.keys(value).length > 0;
    if (!isCollection || random.chance(25)) return [` ${inline(value)}${comment()}`];
    // Below a key, a list may stand at the key's own column. Behind a dash its items would be
    // taken for items of the outer list.
    const isFlushList = Array.isArray(value) && !afterDash && random.chance(40);
    return [comment(), ...block(value as object, isFlushList ? indent : inner)];
  }

  function block(value: object, indent: string): string[] {
    const entries = Array.isArray(value)
      ? value.map((item) => ['-', item])
      : Object.entries(value).map(([name, item]) => [`${key(name)}:`, item]);
    return entries.flatMap(([lead, item]) => {
      // A key's lead ends in a colon, so a bare dash always means a list item.
      const [first = '', ...rest] = node(item, indent, lead === '-');
      const above = random.chance(10) ? [`${indent}# c${comments++};`, ''] : [];
      return [...above, `${indent}${lead}${first}`, ...rest];
    });
  }

  return (value: object) => block(value, '');
}
