/** The public OpenAI API, which every call reaches with the user's own key. */

export const OFFICIAL_ENDPOINT = 'https://api.openai.com/v1';
const LOOPBACK = ['127.0.0.1', 'localhost', '[::1]'];

/** Keys go to this address, so only an unpackaged run may name another, and only one on this machine. */
export function serviceAddress(packaged: boolean, env = process.env): string {
  const named = packaged ? null : URL.parse(env.QUORVEL_OPENAI_URL ?? '');
  const isNear = named && /^https?:$/.test(named.protocol) && LOOPBACK.includes(named.hostname);
  return isNear ? `${named.origin}/v1` : OFFICIAL_ENDPOINT;
}

interface ServiceRequest {
  key: string;
  /** A record is sent as JSON. */
  body: FormData | object;
  timeoutMs: number;
  signal?: AbortSignal;
}

/** The body of a refusal is discarded: it may quote the key. */
export async function post(address: string, { key, body, timeoutMs, signal }: ServiceRequest): Promise<Response> {
  const isForm = body instanceof FormData;
  const response = await fetch(address, {
    method: 'POST',
    headers: { Authorization: `Bearer ${key}`, ...(!isForm && { 'Content-Type': 'application/json' }) },
    body: isForm ? body : JSON.stringify(body),
    redirect: 'error',
    signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]),
  });
  if (!response.ok) await response.body?.cancel();
  return response;
}

export const isSdp = (value: unknown): value is string => typeof value === 'string' && value.startsWith('v=0');
export const isOffer = (value: unknown): value is string => isSdp(value) && value.length <= 65_536;
