import { t } from './locale.ts';

const MOST = 5;

/** Names or first words of several things, in the marks of their language. */
export function quoted(texts: readonly string[]): string {
  const named = texts.slice(0, MOST).map((text) => t('common.quoted', undefined, { text }));
  return named.join(t('common.quotedSeparator')) + (texts.length > MOST ? '…' : '');
}
