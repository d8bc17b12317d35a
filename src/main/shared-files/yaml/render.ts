import { dump } from 'js-yaml';
import { isMapping } from './document.ts';

/** A value in block style, each of its lines indented and ended as the file's own lines are. */
export function renderBlock(value: unknown, indent: number, newline: string): string {
  // A text that keeps its last blank lines makes the writer end the whole document with dots.
  const source = dump(value, { lineWidth: -1, noRefs: true }).replace(/\n\.\.\.\n$/, '\n');
  const lines = source.slice(0, -1).split('\n');
  return lines.map((line) => (line ? ' '.repeat(indent) + line : '') + newline).join('');
}

/** A value on one line: JSON, but for what YAML readers would take for something else. */
export function renderInline(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(renderInline).join(', ')}]`;
  if (isMapping(value)) {
    return `{${Object.entries(value)
      .map(([key, item]) => `${renderKey(key)}: ${renderInline(item)}`)
      .join(', ')}}`;
  }
  // Without a point 1e+21 is a text, and dates have a form of their own.
  if (typeof value !== 'string') return dump(value, { lineWidth: -1 }).trimEnd();
  return JSON.stringify(value).replace(
    /[\u007f-\u009f\u2028\u2029\ufeff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

export function renderKey(key: string): string {
  return /^(?!(?:y|n|yes|no|on|off|true|false|null)$)[a-z_][\w-]*$/i.test(key) ? key : renderInline(key);
}

/** The line end that new lines get: the existing ones keep their own. */
export function newlineOf(text: string): string {
  return text.includes('\r\n') ? '\r\n' : '\n';
}
