import { fieldsOf, jsonOf } from '../../../../shared/record.ts';

const LONGEST_RECORD = 8192;

/** The fields of a JSON text; none when it is a text for display, cut short, or too long to be worth reading. */
export function recordOf(text: string): Record<string, unknown> {
  return text.length > LONGEST_RECORD || !text.trimStart().startsWith('{') ? {} : fieldsOf(jsonOf(text));
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: these could rearrange the text around them.
const CONTROLS = /[\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]/g;
const LONGEST_LABEL = 120;

/** A tool's text for a label: one short line that carries no credential and no whole address. */
export function safeText(value: unknown): string {
  if (typeof value !== 'string') return '';
  const text = value
    .slice(0, 512)
    .replace(CONTROLS, ' ')
    .replace(/https?:\/\/\S+/gi, host)
    .replace(/\bbearer\s+\S+/gi, 'Bearer …')
    .replace(/\b(api[_-]?key|token|password|secret)\s*[:=]\s*\S+/gi, '$1=…')
    .replace(/\bsk-[\w-]+/g, '…')
    .trim();
  return bounded(text, value.length > 512);
}

export function bounded(text: string, wasCut = false): string {
  if (text.length <= LONGEST_LABEL && !wasCut) return text;
  return `${text.slice(0, LONGEST_LABEL - 1).replace(/[\ud800-\udbff]$/, '')}…`;
}

/** The host of a web address; nothing of one that was cut short inside its host. */
export function host(value: unknown): string {
  const url = typeof value === 'string' && !/^[^/]*\/\/[^/]*…/.test(value) ? URL.parse(value.slice(0, 2048)) : null;
  return url && /^https?:$/.test(url.protocol) && !url.hostname.includes('..') ? url.hostname : '';
}

/** The last part of a path. A preview may end in a reference to lines, or be cut short. */
export function filename(value: unknown, isPreview = false): string {
  if (typeof value !== 'string' || (isPreview && /(?:\.{3}|…)$/.test(value.trim()))) return '';
  const path = isPreview ? value.trim().replace(/ L\d+(?:-\d+)?$/, '') : value;
  return safeText(path.split(/[\\/]/).findLast((part) => part !== ''));
}
