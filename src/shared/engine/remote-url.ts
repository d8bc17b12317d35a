import { textOf } from '../record.ts';

/**
 * The one form of an engine's address, which paths such as "/health" are appended to; nothing for what can't be asked.
 * People also paste the address of the chat API or of the dashboard: "/v1" and "/api" lead to the same engine.
 */
export function normaliseRemoteUrl(address: unknown): string | undefined {
  const text = textOf(address).trim();
  if (!URL.canParse(text)) return undefined;
  const { protocol, origin, pathname } = new URL(text);
  if (protocol !== 'http:' && protocol !== 'https:') return undefined;
  return origin + pathname.replace(/\/+$/, '').replace(/^\/(v1|api)$/, '');
}

/** Equal for all addresses of one engine; also for text that is no address, which stands for itself. */
export const engineAtAddress = (address: string): string => normaliseRemoteUrl(address) ?? address.trim();

/** Whether a key that was entered for one address may go to the other. */
export const isSameEngineAddress = (one: string, other: string): boolean =>
  engineAtAddress(one) === engineAtAddress(other);
