/**
 * The way of the application's own requests to the network.
 *
 * - The proxy is the profile's `network.http_proxy`, the environment's or the desktop's, in this order; none for this
 *   machine.
 * - Exceptions go along as `no_proxy`, each host that the settings know by name: programs understand few patterns.
 * - The system's certificates count, for us and for the Node programs that we start.
 */
import { Agent as HttpAgent, setGlobalProxyFromEnv } from 'node:http';
import { Agent as HttpsAgent } from 'node:https';
import { networkInterfaces } from 'node:os';
import { isExcepted } from '../../shared/engine/proxy-exceptions.ts';
import { environmentFinisher, withProxy } from '../engine-files/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';

// Over a long line a new connection costs as much as the request itself.
const KEPT = { keepAlive: true, keepAliveMsecs: 5000, timeout: 60_000 };
/** After such a silence they may be dead, as when the computer has slept. So they are when its own address is another. */
const SILENCE_MS = 10_000;

let inForce: { proxyEnv: NodeJS.ProcessEnv; undo(): void } | undefined;
const keptAgents = new Map<string, HttpAgent>();
const heardAt = new WeakMap<HttpAgent, number>();
let addresses = '';

/**
 * An agent for the same proxy as `fetch`, unless that is SOCKS: Node's agents don't speak it, and go directly.
 * With `kept` it shares connections that stay open; else it makes a new one.
 */
export function agentFor({ protocol, hostname }: URL, { kept = false } = {}): HttpAgent {
  const Agent = protocol === 'https:' ? HttpsAgent : HttpAgent;
  const isDirect = isExcepted(hostname, exceptions());
  const proxyEnv = isDirect ? undefined : inForce?.proxyEnv;
  if (!kept) return new Agent({ proxyEnv });
  const own = Object.values(networkInterfaces()).flatMap((found) => found?.map(({ address }) => address));
  if (addresses !== own.join()) keptAgents.clear();
  addresses = own.join();
  const way = `${protocol} ${isDirect}`;
  const known = keptAgents.get(way);
  if (known && Date.now() - (heardAt.get(known) ?? 0) < SILENCE_MS) return known;
  const agent = new Agent({ ...KEPT, proxyEnv });
  keptAgents.set(way, agent);
  noteAnswer(agent);
  return agent;
}

/** Its connections are alive, and may be used again. */
export const noteAnswer = (agent: HttpAgent): void => void heardAt.set(agent, Date.now());

const exceptions = () => inForce?.proxyEnv.no_proxy?.split(',') ?? [];

/** Before `fetch` goes to an address that was only just typed: Node reads fewer exceptions than people write. */
export function heedExceptions(address: string): void {
  const host = URL.parse(address)?.hostname ?? '';
  const except = exceptions();
  if (!except.includes(host) && isExcepted(host, except)) {
    apply({ ...inForce?.proxyEnv, no_proxy: [...except, host].join() });
  }
}

/** The proxy for this address, if that is what couldn't be connected to. */
export function silentProxy({ protocol, port }: URL, error: { port?: number }): string | undefined {
  const { http_proxy, https_proxy } = inForce?.proxyEnv ?? {};
  const proxy = URL.parse((protocol === 'https:' ? https_proxy : http_proxy) ?? '');
  return proxy && error.port && Number(proxy.port) === error.port && port !== proxy.port ? proxy.host : undefined;
}

/** Makes `fetch` and the global agents go the way of the active profile's engine. Never rejects. */
export async function followProxy(): Promise<void> {
  try {
    apply(withProxy(process.env, profileOrActive())); // its own proxy counts at once, before the desktop has answered
    const finish = await environmentFinisher(profileOrActive());
    apply(finish(process.env));
  } catch (error) {
    // Its message would quote the address, and a password with it.
    console.warn('[network] the proxy is not used:', (error as NodeJS.ErrnoException).code ?? 'unknown');
  }
}

function apply(env: NodeJS.ProcessEnv): void {
  // Node knows one kind of SOCKS, and leaves the names to the proxy anyway.
  const [http_proxy, https_proxy] = [env.http_proxy, env.https_proxy].map((it) => it?.replace(/^socks5h:/, 'socks5:'));
  const proxyEnv = http_proxy || https_proxy ? { http_proxy, https_proxy, no_proxy: env.no_proxy } : undefined;
  if (JSON.stringify(proxyEnv) === JSON.stringify(inForce?.proxyEnv)) return;
  keptAgents.clear(); // their idle connections time out
  inForce?.undo();
  inForce = undefined;
  if (proxyEnv) inForce = { proxyEnv, undo: setGlobalProxyFromEnv(proxyEnv) };
}

export { fetchFeed, readAtMost } from './bounded-body.ts';
