/*
 * Turns a catalog text with two permitted tags into React elements. Values are escaped before they
 * are inserted, the text is split at the tags, and the entities are decoded last; decoding earlier
 * would let a value pass for a tag.
 */
import type { Values } from '../../shared/i18n/index.ts';
import { useI18n } from '../i18n/index.ts';

const ENTITIES = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' } as const;
const CHARACTERS = new Map<string, string>([
  ['&apos;', "'"],
  ...Object.entries(ENTITIES).map(([character, entity]) => [entity, character] as const),
]);

const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (found) => ENTITIES[found as keyof typeof ENTITIES]);
/**
 * Unknown entities stay as they are written. One pass only, so an escaped ampersand followed by
 * "lt;" does not become a bracket.
 */
const plain = (text: string) => text.replace(/&#?\w+;/g, (entity) => CHARACTERS.get(entity) ?? entity);

/** A text of the catalog with its `<code>` and `<b>`. Nothing becomes markup but these two, and no value does. */
export function MarkedText({ of, values = {} }: { of: string; values?: Record<string, string> }) {
  const { t } = useI18n();
  const escaped: Values = Object.fromEntries(Object.entries(values).map(([name, value]) => [name, escapeHtml(value)]));
  return [...t(of, escaped).matchAll(/<(code|b)>(.*?)<\/\1>|[^<]+|</gs)].map(
    ({ 0: text, 1: tag, 2: inner = '', index }) => {
      if (tag === 'b') return <strong key={index}>{plain(inner)}</strong>;
      return tag ? (
        <code key={index} className="code">
          {plain(inner)}
        </code>
      ) : (
        plain(text)
      );
    },
  );
}
