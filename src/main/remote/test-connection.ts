import type { ConnectionConfig, RemoteChatTransport } from '../../shared/engine/connection.ts';
import { isSameEngineAddress, normaliseRemoteUrl } from '../../shared/engine/remote-url.ts';
import { heedExceptions } from '../network/index.ts';

const ANSWERS_WITHIN_MS = 5_000;

function healthAddress(address: unknown, transport: unknown): string | undefined {
  const base = normaliseRemoteUrl(address);
  if (base === undefined) return undefined;
  if (transport === 'auto' || transport === 'legacy') return `${base}/health`;
  return transport === 'dashboard' ? `${base}/api/health` : undefined;
}

/** The saved key goes to no other address than the one it was saved for. */
export function savedKey(address: string, { remoteUrl, apiKey }: ConnectionConfig): string {
  return isSameEngineAddress(remoteUrl, address) ? apiKey : '';
}

/** Whether an engine answers at `address`. A key that is passed counts, even an empty one; else the saved one does. */
export async function testRemoteConnection(
  saved: () => ConnectionConfig,
  address: string,
  apiKey?: string | null,
  transport: RemoteChatTransport | null = 'auto',
): Promise<boolean> {
  const target = healthAddress(address, transport ?? 'auto');
  if (!target) return false;
  const key = apiKey ?? savedKey(address, saved());
  heedExceptions(target);
  try {
    const reply = await fetch(target, {
      headers: key ? { Authorization: `Bearer ${key}` } : {},
      redirect: 'manual',
      signal: AbortSignal.timeout(ANSWERS_WITHIN_MS),
    });
    await reply.body?.cancel();
    return reply.status === 200;
  } catch {
    return false; // Nobody there, too slow, or a key that no header can hold.
  }
}
