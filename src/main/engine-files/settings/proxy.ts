import type { DesktopProxies } from '../../../platform/types.ts';
import { NETWORK_KEYS, proxyAddress } from '../../../shared/engine/proxy.ts';
import { normaliseRemoteUrl } from '../../../shared/engine/remote-url.ts';
import { enginePaths, profilePaths } from '../../profile-paths/index.ts';
import { createCachedReader } from '../../shared-files/index.ts';
import { getConfigValue } from './config-file.ts';
import { readDesktopConfig } from './desktop-config.ts';
import { readEnv } from './env-file.ts';
import { hostsIn, proxiesIn, proxyVariables } from './proxy-variables.ts';

type AskDesktop = () => Promise<DesktopProxies | undefined>;

let askDesktop: AskDesktop | undefined;
let asking: Promise<void> | undefined;
let desktop: DesktopProxies = { http: '', https: '', except: [] };

/** Until this is called, the desktop's own proxy settings count as none. */
export function findDesktopProxiesWith(ask: AskDesktop): void {
  askDesktop = ask;
}

/** Learns what the desktop's settings say; without an answer, the one before still counts. Never rejects. */
function loadDesktopProxies(): Promise<void> {
  // It takes a program, and a profile's processes start together.
  asking ??= load().finally(() => {
    asking = undefined;
  });
  return asking;
}

async function load(): Promise<void> {
  const answer = await askDesktop?.().catch(() => undefined);
  if (answer) desktop = answer;
}

/**
 * The environment with the profile's proxy: `network.http_proxy`, else what its `.env`, the environment or the desktop
 * says, as far as that is known. A program that is started gets it by `environmentFinisher`.
 */
export function withProxy(env: NodeJS.ProcessEnv, profile?: string | null): NodeJS.ProcessEnv {
  const own = proxyAddress(getConfigValue(NETWORK_KEYS.httpProxy, profile) ?? '') ?? '';
  const settings = envOf(profile);
  const hosts = [...hostsInFiles(profile), ...hostsIn(Object.values(settings).join('\n'))];
  return { ...env, ...proxyVariables(own, { ...env, ...proxiesIn(settings) }, desktop, hosts) };
}

/** The proxy and its exceptions as a text that is equal while they mean the same; '' for none. It may hold a password. */
export function proxyInForce(profile: string): string {
  const { no_proxy = '', ...proxies } = proxiesIn(withProxy(process.env, profile));
  return Object.keys(proxies).length > 0 ? JSON.stringify([proxies, no_proxy.split(',').sort()]) : '';
}

function envOf(profile?: string | null): Readonly<Record<string, string | undefined>> {
  try {
    return readEnv(profile);
  } catch {
    return {}; // Whoever needs its keys tells of a file that can't be read.
  }
}

/** As text, since an address may stand anywhere, also in the arguments of a program. */
const readHosts = createCachedReader((text) => hostsIn(text ?? ''));

function hostsInFiles(profile?: string | null): string[] {
  const elsewhere = hostsIn(normaliseRemoteUrl(readDesktopConfig().remoteUrl) ?? '');
  const files = [profilePaths(profile).configFile, enginePaths.SAVED_MODELS].flatMap((file) => {
    try {
      return readHosts(file);
    } catch {
      return []; // What it names can't be used either.
    }
  });
  return [...elsewhere, ...files];
}

/** Completes a program's environment, and must come last: all that stands in it may name a proxy. */
export type FinishEnvironment = (env: NodeJS.ProcessEnv) => NodeJS.ProcessEnv;

/** For whoever starts a program that goes to the network for this profile. The desktop has been asked then. */
export async function environmentFinisher(profile?: string | null): Promise<FinishEnvironment> {
  await loadDesktopProxies();
  return (env) => withProxy(env, profile);
}
