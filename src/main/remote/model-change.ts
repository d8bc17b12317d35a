import type { modelsChannels } from '../../bridge/channels/models.ts';
import type { Handlers, SendEvent } from '../../bridge/index.ts';
import type { ManagedSlot } from '../../shared/models/managed-route.ts';
import type { ModelRuntimeTransactionOutcome } from '../../shared/models/model-change.ts';
import {
  type CheckedRoute,
  type ModelConfig,
  modelRouteIdentityMatches,
  normalizeOptionalModelApiMode,
} from '../../shared/models/model-route.ts';
import { proveManagedModelLibraryRoute, rawRelayEnv } from '../cloud/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';

const OWNER_UNAVAILABLE = 'managed-runtime-owner-unavailable';

export class ManagedRuntimeOwnerUnavailableError extends Error {
  override readonly name = 'ManagedRuntimeOwnerUnavailableError';
  readonly code = OWNER_UNAVAILABLE;

  constructor() {
    super(OWNER_UNAVAILABLE);
  }
}

/** Whose managed credential the route needs; null for a route that doesn't lead to the relay. */
export function requestedManagedCredentialSlot(route: CheckedRoute, profile: string): ManagedSlot | null {
  const relay = rawRelayEnv()?.newApiBaseUrl;
  const row = { ...route, id: 'requested-managed-route', name: route.model, createdAt: 0 };
  return (relay && proveManagedModelLibraryRoute(row, profile, relay)?.credentialSlot) || null;
}

/** The default model of an engine on another machine. */
export interface FarDefaultModel {
  read(profile: string): Promise<ModelConfig>;
  /** True once it was read back. `newSessionsOnly` tells that open conversations won't follow. */
  write(route: CheckedRoute, profile: string, newSessionsOnly: () => void): Promise<boolean>;
}

export interface ModelChangeDeps {
  send: SendEvent;
  /** Holds while the data root and the connection stay as they are now. */
  captureContext(): () => boolean;
}

/** The channels that read and change it. */
export function createDefaultModelHandlers(engine: FarDefaultModel, { send, captureContext }: ModelChangeDeps) {
  async function change(asked: CheckedRoute, profile: string) {
    const current = captureContext();
    const route = { ...asked, apiMode: normalizeOptionalModelApiMode(asked.apiMode) };
    let newSessionsOnly = false;
    const written = await engine.write(route, profile, () => {
      newSessionsOnly = true;
    });
    function announce(): void {
      if (!current()) return;
      send('chat-readiness-invalidated');
      send('model-library-changed', { defaultProfile: profile });
      if (newSessionsOnly) send('ssh-model-route-new-sessions-only');
    }
    return { route, written, announce, current };
  }

  return {
    'get-model-config': (profile) => engine.read(profileOrActive(profile)),
    async 'set-model-config'(provider, model, baseUrl, profile, apiMode, onlyIfUnconfigured) {
      // A first default is only for an engine that this application has installed.
      if (onlyIfUnconfigured) return false;
      const { written, announce } = await change({ provider, model, baseUrl, apiMode }, profileOrActive(profile));
      if (written) announce();
      return written;
    },
    async 'set-model-config-detailed'(provider, model, baseUrl, name, apiMode) {
      const [profile, begun] = [profileOrActive(name), performance.now()];
      const { route, written, announce, current } = await change({ provider, model, baseUrl, apiMode }, profile);
      // After a change of connection another engine would answer. The outcome says that it is unknown.
      const found = current() ? await engine.read(profile).catch(() => null) : null;
      const outcome = outcomeOf(written, route, found, Math.round(performance.now() - begun));
      if (outcome.ok) announce();
      return outcome;
    },
  } satisfies Handlers<typeof modelsChannels>;
}

function outcomeOf(
  written: boolean,
  wanted: CheckedRoute,
  found: ModelConfig | null,
  ms: number,
): ModelRuntimeTransactionOutcome {
  const matches = found !== null && isRoute(wanted, found);
  const ok = written && matches;
  return {
    ok,
    code: ok ? 'ok' : written ? 'config-readback-mismatch' : 'remote-runtime-convergence-failed',
    stage: 'readback',
    configState: matches ? 'new' : 'unknown',
    runtimeState: ok ? 'converged' : 'conflicted',
    recovery: ok ? 'none' : 'check-remote-runtime',
    timings: { readback: ms, total: ms },
    authoritativeConfig: found,
  };
}

/** Without a wish for an API mode, any that the engine has settled on is right. */
function isRoute(wanted: CheckedRoute, found: ModelConfig): boolean {
  try {
    return modelRouteIdentityMatches({ ...wanted, apiMode: wanted.apiMode ?? found.apiMode }, found);
  } catch {
    return false; // An API mode that nobody knows.
  }
}
