import { normalizeBubbleContentForMatch } from '../../../shared/history/prompt-text.ts';
import { APP_LOCALES, t } from '../../../shared/i18n/index.ts';
import { withoutMarkdown } from '../../../shared/markdown.ts';

const MAX_TITLE = 50;
const MAX_WORDS = 45;
const ADDRESS = /\( *https?:\/\/(?:[^\s()]|\([^\s()]*\))+ *\)|https?:\/\/(?:[^\s()]|\([^\s()]*\))+/g;

/** A title made of a conversation's first message; `fallback` when it holds no words of the user's. */
export function generateTitle(message: string, fallback: string): string {
  const text = withoutMarkdown(normalizeBubbleContentForMatch(message))
    .replace(ADDRESS, '')
    .replace(/ +(?=\))/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  if (text.length <= MAX_TITLE) return text || fallback;
  const cut = text.slice(0, MAX_WORDS + 1).lastIndexOf(' ');
  return cut > 0 ? text.slice(0, cut) : `${text.slice(0, MAX_WORDS).replace(/[\ud800-\udbff]$/, '')}...`;
}

const NEW_CONVERSATION = new Set(APP_LOCALES.map((locale) => t('sessions.newConversation', locale)));

/** False for what a conversation was called before it had a message: it waits for a better name. */
export const isOwnTitle = (title: string | undefined): title is string => !!title && !NEW_CONVERSATION.has(title);
