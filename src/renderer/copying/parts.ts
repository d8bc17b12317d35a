/** What a text is made of, without its look. */
export type Part = string | Element;

export interface Element {
  tag: string;
  attributes?: Record<string, string>;
  parts: readonly Part[];
}

const STRUCTURE = new Set(
  `h1 h2 h3 h4 h5 h6 p ul ol li blockquote pre hr table thead tbody tfoot tr th td div
  a strong b em i del s code sub sup br img`.split(/\s+/),
);
const INLINE = new Set('a strong b em i del s code sub sup br img'.split(' '));
const EMPTY = new Set(['br', 'hr', 'img']);
const MAY_BE_BLANK = new Set(['th', 'td', ...EMPTY]);
const ATTRIBUTES = ['href', 'src', 'alt', 'start', 'value', 'colspan', 'rowspan'];

export const isBlock = (part: Part): boolean => typeof part !== 'string' && !INLINE.has(part.tag);

/**
 * An element with as much of it as tells what it is. One that only gives its inside a look is nothing but its inside, or
 * `otherwise`.
 */
export function element(
  name: string,
  attributeOf: (name: string) => unknown,
  parts: readonly Part[],
  otherwise = '',
): readonly Part[] {
  if (name === 'input') return attributeOf('type') === 'checkbox' ? [attributeOf('checked') ? '☑' : '☐'] : [];
  if (name === 'a' && /^#.*fnref-/.test(String(attributeOf('href')))) return []; // the way back from a footnote
  const tag = STRUCTURE.has(name) ? name : otherwise;
  if (!tag || (tag === 'div' && parts.some(isBlock))) return parts;
  if (parts.length === 0 && !MAY_BE_BLANK.has(tag)) return [];
  const given = ATTRIBUTES.flatMap((name) => {
    const value = attributeOf(name) ?? '';
    return value !== '' && leadsSomewhere(name, String(value)) ? [[name, String(value)]] : [];
  });
  const attributes = Object.fromEntries(given);
  if ((tag === 'a' && !attributes.href) || (tag === 'img' && !attributes.src)) {
    return tag === 'img' && attributes.alt ? [attributes.alt] : parts;
  }
  return [{ tag, attributes, parts }];
}

/** Paths and addresses within the page mean nothing elsewhere. */
function leadsSomewhere(attribute: string, value: string): boolean {
  if (attribute === 'href') return /^(?:https?|mailto):/i.test(value);
  return attribute !== 'src' || /^(?:https:|data:image\/)/i.test(value);
}

/** Line ends and blanks that HTML would drop. */
export const asWritten = (text: string): Part[] =>
  text
    .replace(/^ | (?= )/gm, '\u00a0')
    .split('\n')
    .flatMap((line, index) => [...(index > 0 ? [{ tag: 'br', parts: [] }] : []), ...(line ? [line] : [])]);

const escaped = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

export function htmlOf(parts: readonly Part[]): string {
  return parts
    .map((part) => {
      if (typeof part === 'string') return escaped(part);
      const attributes = Object.entries(part.attributes ?? {}).map(([name, value]) => ` ${name}="${escaped(value)}"`);
      const opening = `<${part.tag}${attributes.join('')}>`;
      return EMPTY.has(part.tag) ? opening : `${opening}${htmlOf(part.parts)}</${part.tag}>`;
    })
    .join('');
}
