/** What a chat's route needs of the server that is to serve it, so that a server at work isn't ended for anything else. */
import { explicitManagedProviderSlot } from '../../shared/models/managed-route.ts';
import { type ManagedRouteOverride, SLOT_VARIABLES } from '../cloud/index.ts';
import {
  expectedEnvKeyForModel,
  providerAccounts,
  readConfigDocument,
  readEnv,
  resolvedSecretMap,
  routeNamesProvider,
  withProxy,
} from '../engine-files/index.ts';

/** The keys, the providers and the proxy that an engine process finds at its start. It holds the user's keys, and stays in memory. */
export interface FoundAtStart {
  variables: NodeJS.ProcessEnv;
  accounts: ReturnType<typeof providerAccounts>;
  proxy: { http: string; https: string };
  /** The hosts that it reaches past the proxy. */
  direct: string[];
}

/** With this environment, and with the profile's files as they are now. */
export function findAtStart(profile: string, env: NodeJS.ProcessEnv): FoundAtStart {
  const { http_proxy: http = '', https_proxy: https = '', no_proxy = '' } = withProxy(env, profile);
  const given = Object.entries(env).filter(([name, value]) => value && /_(?:KEY|TOKEN|URL|ENDPOINT)$/.test(name));
  const [own, printed] = [readEnv(profile), resolvedSecretMap(profile)];
  // A command may print another value each time, so of its own only the names count.
  const isPrinted = (name: string, value?: string) => value === printed[name] && !own[name]?.trim();
  const variables = given.map(([name, value]) => [name, isPrinted(name, value) ? 'printed' : value]);
  return {
    variables: { ...own, ...Object.fromEntries(variables) },
    accounts: providerAccounts(readConfigDocument(profile)),
    proxy: { http, https },
    direct: no_proxy.split(','),
  };
}

/** The engine tries these for a server that has no key of its own. */
const GENERAL_KEYS = ['CUSTOM_API_KEY', 'OPENAI_API_KEY'];

/** Whether a server that found the one has all that the route would find in the other. */
export function servesRoute(found: FoundAtStart, wanted: FoundAtStart, profile: string, route: ManagedRouteOverride) {
  const provider = route.provider?.trim().toLowerCase() ?? '';
  const slot = explicitManagedProviderSlot(provider);
  const names = slot
    ? [...SLOT_VARIABLES[slot].keys, SLOT_VARIABLES[slot].baseUrl]
    : [expectedEnvKeyForModel(provider, route.baseUrl ?? '', profile), ...GENERAL_KEYS];
  const address = URL.parse(route.baseUrl ?? '');
  const scheme = address?.protocol === 'http:' ? 'http' : 'https';
  const needed = ({ variables, accounts, proxy, direct }: FoundAtStart) => [
    address && direct.includes(address.hostname) ? '' : proxy[scheme],
    names.map((name) => (name && variables[name]) || ''),
    accounts.find((account) => routeNamesProvider(provider, account))?.fields,
  ];
  return JSON.stringify(needed(found)) === JSON.stringify(needed(wanted));
}
