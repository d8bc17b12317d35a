import type { ChatReadiness } from '../../shared/chat/readiness.ts';
import type { ModelRouteOverride } from '../../shared/models/model-route.ts';
import { expectedEnvKeyForUrl, isLocalBaseUrl, personalCredentialSlot } from '../../shared/models/provider-keys.ts';
import { OAUTH_LOGIN_PROVIDERS } from '../../shared/models/providers.ts';
import { loadSession } from '../accounts/index.ts';
import {
  catalogDefaultSettlement,
  catalogReadiness,
  managedLoginRequired,
  managedRelayEnv,
  mayUseManagedCloudChat,
  revealManagedDashscopeKey,
} from '../cloud/index.ts';
import {
  customEndpointKeyResolvable,
  expectedEnvKeyForModel,
  getConnectionConfig,
  getSecret,
  hasOAuthCredentials,
} from '../engine-files/index.ts';
import { effectiveModelRoute, isBoxModelRoute, isFormerBoxRoute } from '../model-library/index.ts';

const READY: ChatReadiness = { ok: true };

/**
 * Whether a chat of the profile can be sent now, the sign-in for the managed service included. `strangerAt` is the
 * address of the user's box while another one answers there.
 */
export function checkChatReadiness(profile: string, override?: ModelRouteOverride, strangerAt?: string): ChatReadiness {
  // An engine elsewhere has its own keys and models, of which the files here say nothing.
  if (getConnectionConfig().mode !== 'local') return READY;
  const chat = {
    usesLocalBackend: true,
    relayActive: managedRelayEnv(profile, override) !== null,
    hasSession: Boolean(loadSession()) && !managedLoginRequired(),
  };
  if (mayUseManagedCloudChat(chat)) return validateChatReadiness(profile, override, strangerAt);
  return {
    ok: false,
    code: 'LOGIN_REQUIRED',
    message: 'Sign in to use Quorvel cloud models, or configure your own model.',
    fixLocation: 'setup',
  };
}

/** The same, but a profile that is about to be given its first model isn't said to have none. */
export async function settledChatReadiness(...chat: Parameters<typeof checkChatReadiness>): Promise<ChatReadiness> {
  const readiness = checkChatReadiness(...chat);
  const choosing = 'unconfigured' in readiness && catalogDefaultSettlement(chat[0]);
  if (!choosing) return readiness;
  await choosing;
  return checkChatReadiness(...chat);
}

/** Whether the route names a model and the engine will find its key. Reads files only. */
export function validateChatReadiness(
  profile: string,
  override?: ModelRouteOverride,
  strangerAt?: string,
): ChatReadiness {
  try {
    return checkRoute(profile, override, strangerAt);
  } catch (error) {
    // A check that can't run must not stop a chat: the engine will say what is really wrong.
    console.warn('[readiness] the route can not be checked', error);
    return READY;
  }
}

function checkRoute(profile: string, override?: ModelRouteOverride, strangerAt?: string): ChatReadiness {
  const route = effectiveModelRoute(profile, override);
  const provider = route.provider.trim().toLowerCase();
  const baseUrl = route.baseUrl.trim();
  const isEnginesChoice = provider === '' || provider === 'auto';
  // Programs disagree on where the host ends before a backslash: the engine would take a vendor's key to somebody else.
  if (baseUrl.includes('\\') || !(isEnginesChoice || route.model.trim())) {
    const message = 'No model selected. Pick one in Models or the Chat picker.';
    return { ok: false, code: 'NO_ACTIVE_MODEL', message, fixLocation: 'models' };
  }
  // It chooses by itself, if it finds a key, and else refuses.
  if (isEnginesChoice) return !route.model.trim() && !baseUrl ? { ok: true, unconfigured: true } : READY;
  if (isFormerBoxRoute(route, profile)) {
    const message = 'The appliance no longer offers this model. Pick another one.';
    return { ok: false, code: 'BOX_MODEL_GONE', message, fixLocation: 'models' };
  }
  if (strangerAt && URL.parse(baseUrl)?.hostname === strangerAt && isBoxModelRoute(route, profile)) {
    const message = "Another appliance answers at this model's address.";
    return { ok: false, code: 'BOX_REPLACED', message, fixLocation: 'models' };
  }
  if (OAUTH_LOGIN_PROVIDERS.includes(provider) || isLocalBaseUrl(baseUrl)) return READY;
  if (managedRelayEnv(profile, override)) return catalogReadiness(profile, { ...route, model: route.model.trim() });

  const key = expectedEnvKeyForModel(provider, baseUrl, profile);
  if (!key || hasCredential(key, provider, baseUrl, profile)) return READY;
  const message = `Missing ${key} for ${provider}. Set it in Providers.`;
  return { ok: false, code: 'MISSING_API_KEY', message, fixLocation: 'providers', expectedEnvKey: key };
}

function hasCredential(key: string, provider: string, baseUrl: string, profile: string): boolean {
  const isOwnKey = provider.startsWith('custom:') && expectedEnvKeyForUrl(baseUrl) === key;
  return Boolean(
    getSecret(key, profile) ||
      (isOwnKey && getSecret(personalCredentialSlot(key), profile)) ||
      customEndpointKeyResolvable(provider, baseUrl, profile) ||
      hasOAuthCredentials(provider, profile) ||
      (key === 'DASHSCOPE_API_KEY' && revealManagedDashscopeKey()),
  );
}
