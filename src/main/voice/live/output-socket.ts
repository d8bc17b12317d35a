/** The socket beside a call, on which the service repeats what it says and tells what that costs. */
import type { WebSocket } from 'ws';
import { fieldsOf } from '../../../shared/record.ts';
import type { LiveAudioFrame } from '../../../shared/voice/live.ts';
import { agentFor } from '../../network/index.ts';

const OBSERVED: unknown[] = ['session.delegation.created', 'response.event', 'session.usage.updated', 'session.closed'];
const MAX_FRAME_MS = 2000;
const CHARACTERS_PER_MS = 64;

interface LiveOutput {
  service: string;
  key: string;
  sessionId: string;
  /** Drops the socket at once. */
  signal: AbortSignal;
  proxyFor(address: string): Promise<string>;
  onFrame(frame: LiveAudioFrame): void;
  onUnavailable(): void;
  observe(event: Record<string, unknown>): void;
}

/** Answers what asks the service to close the session; nothing when no socket was opened. */
export async function attachLiveOutput(output: LiveOutput): Promise<(() => void) | undefined> {
  const { service, sessionId, signal } = output;
  if (signal.aborted || !/^[\w-]{1,180}$/.test(sessionId)) return undefined;
  const address = `${service}/live/sessions/${sessionId}/attach`;
  const open = await connection(address.startsWith('https:') ? await output.proxyFor(address) : 'DIRECT');
  if (signal.aborted) return undefined;

  const socket = open(address.replace(/^http/, 'ws'), output.key);
  let closing: 'wanted' | 'sent' | undefined;
  function sendClose(): void {
    if (closing !== 'wanted' || signal.aborted || socket.readyState !== socket.OPEN) return;
    closing = 'sent';
    socket.send(JSON.stringify({ type: 'session.close' }), (error) => error && output.onUnavailable());
  }

  signal.addEventListener('abort', () => socket.terminate());
  socket.on('error', () => {}); // its close follows
  socket.on('open', sendClose);
  socket.on('close', () => signal.aborted || output.onUnavailable());
  socket.on('message', (data) => {
    if (signal.aborted) return;
    const event = eventOf(String(data));
    if (OBSERVED.includes(event.type)) output.observe(event);
    const frame = frameOf(event);
    if (frame) output.onFrame(frame);
  });
  return () => {
    closing ??= 'wanted';
    sendClose();
  };
}

/** The address of the proxy that the system's answer names first; nothing for a direct way. */
export function proxyAddress(answer: string): string | undefined {
  const first = answer.split(';')[0]?.trim() ?? '';
  if (first === 'DIRECT') return undefined;
  const [, kind, place] = /^(PROXY|HTTPS) ([^\s/]+)$/i.exec(first) ?? [];
  if (!kind) throw new Error('unsupported route');
  return `${kind.toUpperCase() === 'HTTPS' ? 'https' : 'http'}://${place}`;
}

async function connection(route: string): Promise<(target: string, key: string) => WebSocket> {
  const proxy = proxyAddress(route);
  // Most runs never hold a call.
  const [ws, { HttpsProxyAgent }] = await Promise.all([import('ws'), import('https-proxy-agent')]);
  return (target, key) =>
    new ws.WebSocket(target, {
      headers: { Authorization: `Bearer ${key}` },
      // Where the system names no proxy, the profile may have one, which the offer took.
      agent: proxy ? new HttpsProxyAgent(proxy) : agentFor(new URL(target.replace(/^ws/, 'http'))),
      followRedirects: false,
      handshakeTimeout: 8000,
      maxPayload: 512 * 1024,
      perMessageDeflate: false,
    });
}

function eventOf(text: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    return {}; // one bad message doesn't end a call
  }
}

export function frameOf({
  type,
  start_ms: start,
  end_ms: end,
  delta,
}: Record<string, unknown>): LiveAudioFrame | undefined {
  const isTime = (value: unknown): value is number => Number.isSafeInteger(value);
  if (type !== 'session.output_audio.delta' || !isTime(start) || !isTime(end) || typeof delta !== 'string')
    return undefined;
  const length = end - start;
  const fits = start >= 0 && length >= 1 && length <= MAX_FRAME_MS && delta.length === length * CHARACTERS_PER_MS;
  return fits && !/[^A-Za-z0-9+/]/.test(delta) ? { start, end, pcm: delta } : undefined;
}
