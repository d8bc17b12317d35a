/** What was typed into the address bar, as an address; null for nothing. */
export function typedAddress(typed: string): string | null {
  const text = typed.trim();
  if (text === '') return null;
  if (/^https?:\/\//i.test(text)) return text;
  return `${/^(?:localhost|127\.0\.0\.1)/.test(text) ? 'http' : 'https'}://${text}`;
}

/** A link as an answer wrote it. Null for a relative one: an answer has no address that it could be relative to. */
export function linkedAddress(link: unknown): string | null {
  if (typeof link !== 'string') return null;
  if (link.startsWith('//')) return `https:${link}`;
  return /^https?:\/\/|^www\./i.test(link) ? typedAddress(link) : null;
}
