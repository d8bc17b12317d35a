/** As much of the Markdown tree as is needed here. */
interface Node {
  type: string;
  value?: string;
  ordered?: boolean | null;
  children?: Node[];
  data?: object;
  position?: { start: { offset?: number }; end: { offset?: number } };
}

/** A step for the Markdown reader: signs that belong to a sum, a name or a pattern are shown, and emphasise nothing. */
export function keepSigns() {
  return (tree: Node, source: unknown) => keepIn(tree, String(source));
}

function keepIn(parent: Node, source: string): void {
  const { children = [] } = parent;
  for (const child of children) keepIn(child, source);
  if (parent.type === 'list' && parent.ordered) keepNumbers(parent, source);
  /** Of two words with a slash between them, the second is emphasised as the first is. */
  let emphasised: number | undefined;
  parent.children &&= children.flatMap((child, index) => {
    if (child.type === 'html') return meantTags(child, parent);
    if (child.type !== 'emphasis' && child.type !== 'strong') return child;
    const [start, end] = [child.position?.start.offset ?? 0, child.position?.end.offset ?? 0];
    const isSecond = emphasised === index - 2 && children[index - 1]?.value === '/';
    if (emphasises(source.slice(start, end), isSecond ? ' ' : source[start - 1], source[end])) {
      emphasised = index;
      return child;
    }
    const sign = { type: 'text', value: source.slice(start, start + (child.type === 'strong' ? 2 : 1)) };
    return [sign, ...(child.children ?? []), sign];
  });
}

// Not in `2*3*4`, `x**2 + y**2`, `*.js and *.ts`, `src/*/test/*/` or `__init__.py`.
function emphasises(written: string, before = ' ', after = ' '): boolean {
  if (/^__[a-z]\w*__$/.test(written)) return false;
  if (/^\*(?!\*)/.test(written) && (before === '/' || (/^\*\.\w/.test(written) && /[.\w/]/.test(after)))) return false;
  const isPartOfWord = /^\*\*[a-z]+\*\*$|[\u2e80-\u9fff]/i.test(written);
  return !written.startsWith('*') || isPartOfWord || !/[\w)]/.test(before) || !/[\w(]/.test(after);
}

const BLOCKS = ['root', 'listItem', 'blockquote'];

/** The one tag that Markdown has no sign for within a table; all others are shown as they were written. */
function meantTags(tag: Node, { type }: Node): Node {
  if (/^<br\s*\/?>$/i.test(tag.value ?? '')) return { type: 'break' };
  if (!BLOCKS.includes(type)) return tag;
  return { type: 'paragraph', data: { hProperties: { className: 'plain' } }, children: [tag] };
}

/** A list may leave numbers out, as in "questions 3, 7 and 12". The same number throughout means: count yourself. */
function keepNumbers(list: Node, source: string): void {
  const items = list.children ?? [];
  const written = items.map(({ position }) => numberAt(source, position?.start.offset));
  const [first = 1] = written;
  const areMeant = written.some((number) => number !== first);
  const numbers = areMeant ? written : written.map((_, index) => first + index);
  if (areMeant) for (const [index, item] of items.entries()) item.data = { hProperties: { value: numbers[index] } };
  // Long numbers would reach beyond the text's edge, which hides them.
  const digits = String(Math.max(...numbers)).length;
  if (digits > 1) list.data = { hProperties: { style: `padding-inline-start: calc(14px + ${digits}ch)` } };
}

const numberAt = (source: string, offset = 0) => Number.parseInt(source.slice(offset, offset + 9), 10);
