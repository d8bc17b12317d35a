/** The text of a `.env` file, read and written as the engine's python-dotenv reads it. */

export type EnvValues = Readonly<Record<string, string>>;

/** What Python takes for blank, but for the ends of lines. JavaScript's own list is another one. */
const BLANK = String.raw`\t\v\f\x1c-\x20\x85\xa0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000`;
const BLANKS = `[${BLANK}]*`;
/**
 * The engine settles a quoted value before it looks at what follows, so a backslash before the closing quote opens it up
 * to the next one. What a look ahead has found is never given back, either.
 */
const VALUE =
  String.raw`(?='(?<single>(?:\\'|[^'])*)')'\k<single>'|(?="(?<double>(?:\\"|[^"])*)")"\k<double>"|` +
  String.raw`(?!["'${BLANK}])(?<bare>[^\r\n]*)`;
const EXPORT = String.raw`(?=(?<exported>export[${BLANK}]+)?)\k<exported>`;
const KEY = String.raw`(?:'(?<quotedKey>[^']+)'|(?<key>[^=#\r\n'${BLANK}][^=#\r\n${BLANK}]*))`;
const STATEMENT = new RegExp(
  `${BLANKS}(?:${EXPORT}${KEY}${BLANKS}(?:=${BLANKS}(?:${VALUE}))?)?` +
    String.raw`(?<note>${BLANKS}#[^\r\n]*)?${BLANKS}(?<end>\r\n|\n|\r|$)`,
  'y',
);
/** What the engine skips of a statement that it can't read: an open quote, before a key too, reaches to the next one. */
const BROKEN = new RegExp(
  String.raw`${BLANKS}${EXPORT}(?:${KEY}${BLANKS}(?:=${BLANKS}(?:'(?:\\'|[^'])*'|"(?:\\"|[^"])*")?)?)?[^\r\n]*(?:\r\n|\n|\r|$)`,
  'y',
);
/** The comment behind a value without quotes. */
const NOTE = new RegExp(`(?<=[^${BLANK}])[${BLANK}]+#[^]*`);
const END = new RegExp(`[${BLANK}]+$`);
/** With one of these a value needs quotes. */
const SIGNS = new RegExp(`[\\r\\n${BLANK}#'"]`);
const ESCAPES: Record<string, string> = { a: '\x07', b: '\b', f: '\f', n: '\n', r: '\r', t: '\t', v: '\v' };

/** An assignment with all its lines, a comment, a blank line, or a line that the engine skips as broken. */
interface EnvStatement {
  source: string;
  /** Counted from 1. */
  line: number;
  key?: string;
  /** Before `${NAME}` is filled in. */
  value?: string;
  exported?: boolean;
  /** The comment behind the value, with its blanks. */
  note?: string;
  /** The key of an assignment that was commented out. */
  sleepingKey?: string;
  broken?: boolean;
}

/** Their sources, joined, are the text without its byte order mark. */
export function envStatements(text: string): EnvStatement[] {
  const statements: EnvStatement[] = [];
  for (let [at, line] = [text[0] === '\uFEFF' ? 1 : 0, 1]; at < text.length; ) {
    STATEMENT.lastIndex = BROKEN.lastIndex = at;
    const match = STATEMENT.exec(text);
    const source = (match ?? (BROKEN.exec(text) as RegExpExecArray))[0];
    const meaning = match?.groups
      ? meaningOf(match.groups)
      : { broken: true, key: /^[^\r\n]*?([\w.-]+)[^\S\r\n]*=/.exec(source)?.[1] };
    statements.push({ source, line, ...meaning });
    at += source.length;
    line += source.split('\n').length - 1;
  }
  return statements;
}

function meaningOf({
  exported,
  quotedKey,
  key = quotedKey,
  single,
  double,
  bare,
  note,
}: Partial<Record<string, string>>) {
  if (!key) return { sleepingKey: /^\s*#\s*(?:export\s+)?(\w+)\s*=/.exec(note ?? '')?.[1] };
  const bareNote = NOTE.exec(bare ?? '')?.[0] ?? '';
  const value =
    single?.replace(/\\([\\'])/g, '$1') ??
    double?.replace(/\\([\\'"abfnrtv])/g, (_, mark: string) => ESCAPES[mark] ?? mark) ??
    bare?.slice(0, bare.length - bareNote.length).replace(END, '');
  return { key, value, exported: exported !== undefined, note: note ?? bareNote };
}

/** The last assignment of a key holds. `${NAME}` is an earlier key, or a variable of the environment. */
export function parseEnv(text: string, environment: NodeJS.ProcessEnv = process.env): EnvValues {
  const values = new Map<string, string>();
  const filled = (_: string, name: string, otherwise = '') => values.get(name) ?? environment[name] ?? otherwise;
  for (const { key, value } of envStatements(text)) {
    if (key && value !== undefined) values.set(key, value.replace(/\$\{([^}:]*)(?::-([^}]*))?\}/g, filled));
  }
  return Object.fromEntries(values);
}

/** The text with these keys set; a key without a value is taken out, commented lines of it too. */
export function withEnvValues(text: string, values: Readonly<Record<string, string | undefined>>): string {
  const changes = new Map(Object.entries(values));
  const newline = text.includes('\r\n') ? '\r\n' : '\n';
  const statements = envStatements(text);
  const active = new Set(statements.map(({ key }) => key));
  const written = new Set<string>();

  const kept = statements.map(({ source, key, sleepingKey, exported, note = '', broken }) => {
    const name = key ?? sleepingKey;
    if (name === undefined || !changes.has(name)) return source;
    const value = changes.get(name);
    // Only its first line is this key's: behind it stand others, which an open quote has swallowed.
    const swallowed = broken ? source.replace(/^[^\r\n]*(?:\r\n|\n|\r|$)/, '') : '';
    if (value === undefined) return swallowed;
    // A commented line comes back to life where the key has no other.
    if (!key && (active.has(name) || written.has(name))) return source;
    written.add(name);
    const literal = envLiteral(value) || (note ? '""' : '');
    const end = /\r?\n$/.exec(source)?.[0] ?? newline;
    return `${exported ? 'export ' : ''}${name}=${literal}${note && !/^\s/.test(note) ? ' ' : ''}${note}${end}${swallowed}`;
  });
  const added = [...changes].flatMap(([name, value]) =>
    value === undefined || written.has(name) ? [] : `${name}=${envLiteral(value)}${newline}`,
  );
  const head = kept.join('');
  const gap = added.length > 0 && /[^\r\n]$/.test(head) ? newline : '';
  return (text[0] === '\uFEFF' ? text[0] : '') + head + gap + added.join('');
}

/** Quotes only where they are needed: other programs read these files too, and not all of them know quotes. */
function envLiteral(value: string): string {
  // No quote stops "${" from being filled in, but a variable without a name gives its default.
  const guarded = value.replaceAll('${', () => `\${:-$}{`);
  if (!SIGNS.test(guarded)) return guarded;
  // A backslash before the closing quote would take the quote with it, however it is escaped.
  return `'${guarded.replace(/[\\']/g, '\\$&')}${value.endsWith('\\') ? `\${:-}` : ''}'`;
}
