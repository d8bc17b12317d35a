/** The address that paths such as "/health" are appended to; nothing for what can't be asked. */
export function normaliseRemoteUrl(address: unknown): string | undefined {
  const text = typeof address === 'string' ? address.trim() : '';
  if (!URL.canParse(text)) return undefined;
  const { protocol, origin, pathname } = new URL(text);
  if (protocol !== 'http:' && protocol !== 'https:') return undefined;
  return origin + pathname.replace(/\/+$/, '').replace(/^\/v1$/, '');
}
