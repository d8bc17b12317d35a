import { BUILD_SETTINGS } from '../../../shared/build-settings.ts';
import { NETWORK_KEYS, proxyAddress } from '../../../shared/engine/proxy.ts';
import { getConfigValue } from './config-file.ts';
import { readDesktopConfig } from './desktop-config.ts';
import { readEnv } from './env-file.ts';
import { addressOfRoute, NO_SYSTEM_PROXY, proxiesIn, proxyVariables } from './proxy-variables.ts';

/** Asking the desktop takes a program, and a profile's processes start together. */
const ROUTES_KEPT_MS = 30_000;

let proxyFor: ((address: string) => Promise<string>) | undefined;
const routes = new Map<string, { at: number; route: Promise<string> }>();
let system = NO_SYSTEM_PROXY;

/** Until this is called, the desktop's own proxy settings count as none. */
export function findSystemProxyWith(ask: typeof proxyFor): void {
  proxyFor = ask;
  routes.clear();
}

function routeTo(address: string): Promise<string> {
  const known = routes.get(address);
  if (known && Date.now() - known.at < ROUTES_KEPT_MS) return known.route;
  const route = proxyFor?.(address).then(addressOfRoute, () => '') ?? Promise.resolve(''); // unknown: directly
  routes.set(address, { at: Date.now(), route });
  return route;
}

/** Learns what the desktop's settings say. Never rejects. */
async function loadSystemProxy(profile?: string | null): Promise<void> {
  const { host } = new URL(BUILD_SETTINGS.serviceHost); // any host on the internet would do
  const [http, https] = await Promise.all([routeTo(`http://${host}`), routeTo(`https://${host}`)]);
  // The desktop tells its exceptions only address by address, so it is asked about those that may lie indoors.
  const near = http || https ? [getConfigValue('model.base_url', profile), readDesktopConfig().remoteUrl] : [];
  const direct = new Set(system.direct);
  for (const url of near.flatMap((address) => URL.parse(address ?? '') ?? [])) {
    if (await routeTo(url.origin)) direct.delete(url.hostname);
    else direct.add(url.hostname);
  }
  system = { http, https, direct: [...direct] };
}

/**
 * The environment with the profile's proxy: `network.http_proxy`, else what its `.env`, the environment or the desktop
 * says, as far as that is known. A program that is started gets it by `environmentFinisher`.
 */
export function withProxy(env: NodeJS.ProcessEnv, profile?: string | null): NodeJS.ProcessEnv {
  const own = proxyAddress(getConfigValue(NETWORK_KEYS.httpProxy, profile) ?? '') ?? '';
  return { ...env, ...proxyVariables(own, { ...env, ...proxiesOf(profile) }, system) };
}

function proxiesOf(profile?: string | null): Record<string, string> {
  try {
    return proxiesIn(readEnv(profile));
  } catch {
    return {}; // Whoever needs its keys tells of a file that can't be read.
  }
}

/** Completes a program's environment, and must come last: all that stands in it may name a proxy. */
export type FinishEnvironment = (env: NodeJS.ProcessEnv) => NodeJS.ProcessEnv;

/** For whoever starts a program that goes to the network for this profile. The desktop has been asked then. */
export async function environmentFinisher(profile?: string | null): Promise<FinishEnvironment> {
  await loadSystemProxy(profile);
  return (env) => withProxy(env, profile);
}
