import { injectManagedRuntimeSnapshot, type ManagedRouteOverride, type RuntimeSnapshot } from '../cloud/index.ts';
import { engineEnvironment, getApiServerKey, readEnv } from '../engine-files/index.ts';
import { ensureApiServerConfig, ensureApiServerKey } from './api-server-setup.ts';
import { getProfilePort } from './ports.ts';

/** 30 days. */
const MODELS_DEV_CACHE_TTL_SECONDS = 2_592_000;

export interface EnvironmentSnapshot extends RuntimeSnapshot {
  env: NodeJS.ProcessEnv;
}

/** The environment of a profile's API gateway, and what it was given to reach its models. */
export function buildGatewayEnvSnapshot(profile: string): EnvironmentSnapshot {
  ensureApiServerConfig(profile);
  ensureApiServerKey(profile);
  const env = engineEnvironment();
  env.OSTREL_MODELS_DEV_CACHE_TTL ??= String(MODELS_DEV_CACHE_TTL_SECONDS);
  const snapshot = withCredentials(env, profile);
  // Whatever the profile's own settings say: without its API, or on another port, it would never be proved to be ours.
  env.API_SERVER_ENABLED = 'true';
  env.API_SERVER_PORT = String(getProfilePort(profile));
  return snapshot;
}

export const buildGatewayEnv = (profile: string): NodeJS.ProcessEnv => buildGatewayEnvSnapshot(profile).env;

/** What a gateway with this route would be given. Changes no file. */
export const gatewayIdentityEnvironment = (profile: string, route?: ManagedRouteOverride): EnvironmentSnapshot =>
  withCredentials({ ...process.env }, profile, route);

/** The environment of a command that runs one turn on this route. */
export const turnCommandEnvironment = (profile: string, route?: ManagedRouteOverride): NodeJS.ProcessEnv =>
  withCredentials(engineEnvironment(), profile, route).env;

function withCredentials(env: NodeJS.ProcessEnv, profile: string, route?: ManagedRouteOverride): EnvironmentSnapshot {
  // The profile's own settings come last but for the managed ones: whoever wrote them there meant them.
  for (const [name, value] of Object.entries(readEnv(profile))) if (value) env[name] = value;
  const key = getApiServerKey(profile);
  if (key) env.API_SERVER_KEY = key;
  return { env, ...injectManagedRuntimeSnapshot(env, profile, route) };
}
