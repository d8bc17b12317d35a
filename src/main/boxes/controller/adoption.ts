/** From "saved" to "in effect": the engines restart, and a chat then tells which tools they reach. */
import { leadsToBoxModel } from '../../../shared/boxes/model-route.ts';
import type { BoxModelRow } from '../../../shared/boxes/snapshot.ts';
import type { BoxConsumerInfo } from '../../../shared/boxes/status.ts';
import type { ModelRoute } from '../../../shared/models/model-route.ts';
import { isRecord, listOf } from '../../../shared/record.ts';
import { profileOwnership } from '../../box-manifest/index.ts';
import { type Activation, isOccupied, isUsable, readVersion } from './activation.ts';
import { hasRuntime, restartRuntime } from './admission.ts';
import { isRestartOwed, markRestartOwed } from './owed-restart.ts';

/**
 * Keyed by what restartRuntime can report short of 'ready'. A thrown error is turned into
 * 'failed', so the lookup covers that too.
 */
const CODES = {
  busy: 'runtime-background-busy',
  unknown: 'runtime-activity-unavailable',
  failed: 'runtime-restart-failed',
};

export const isRouteOf = ({ providerKey: key, modelName, baseUrl }: BoxModelRow, route: ModelRoute) =>
  key !== undefined && leadsToBoxModel(route, { provider: key, model: modelName, baseUrl });

/** After a write: whether a running engine still has what was there before. */
export function runtimeAdoption(it: Activation): 'pending' | 'ready' {
  const version = it.version();
  // An unchanged version leaves an already pending adoption alone. With baseline v1, a write that
  // gives v2 makes it pending, and a second look at v2 keeps the same object, with any failure
  // noted on it.
  if (version !== it.baseline) {
    if (!hasRuntime(it.engines, it.state.profile)) it.pendingAdoption = undefined;
    else if (it.pendingAdoption?.version !== version) it.pendingAdoption = { version };
    // resumeAdoption reads this mark in a later activation, when pendingAdoption itself is gone.
    markRestartOwed(it.profileDir, it.pendingAdoption !== undefined);
  }
  return it.pendingAdoption ? 'pending' : 'ready';
}

/** Takes up the restart that an earlier activation didn't get to. */
export function resumeAdoption(it: Activation): void {
  if (!isRestartOwed(it.profileDir)) return;
  if (it.state.connectedSerial && hasRuntime(it.engines, it.state.profile))
    it.pendingAdoption = { version: it.version() };
  else markRestartOwed(it.profileDir, false);
}

/**
 * A new object, not an altered one: it drops the earlier failure, and lets adoptPreparedRuntime
 * see by identity that the target has moved.
 */
export function rebasePendingAdoption(it: Activation, version: string): void {
  if (it.pendingAdoption && it.pendingAdoption.version !== version) it.pendingAdoption = { version };
}

export async function adoptPreparedRuntime(it: Activation): Promise<void> {
  if (!it.pendingAdoption || isOccupied(it) || !isUsable(it) || it.engines.chatWork() > 0) return;
  const version = readVersion(it);
  if (version === undefined) return;
  rebasePendingAdoption(it, version);
  const pending = it.pendingAdoption;
  const outcome = await restartRuntime(it, version).catch(() => 'failed' as const); // The next attempt begins anew.
  // If a write replaced or cleared the object during the restart, this outcome concerns an
  // outdated version and must not settle the newer one.
  if (it.pendingAdoption !== pending || !it.current()) return;
  const isFailed = it.state.phase === 'failed';
  if (outcome !== 'ready') {
    Object.assign(pending, { failed: outcome === 'failed', code: CODES[outcome] });
    // A phase of 'failed' stays, here and below, so that the adoption's result doesn't hide it.
    if (!isFailed) Object.assign(it.state, { phase: 'deferred', code: pending.code });
    return;
  }
  it.pendingAdoption = undefined;
  markRestartOwed(it.profileDir, false);
  it.awaitsChat = true;
  // What the former server had reached proves nothing about the new one.
  it.reached.clear();
  if (!isFailed) Object.assign(it.state, { phase: 'ready', code: undefined, lastSyncAt: new Date().toISOString() });
}

const isOwner = (owner: unknown): owner is { name: string; key: string } =>
  isRecord(owner) && typeof owner.name === 'string';

/** A chat on the profile's present server, on whatever model, says which tools its session has. */
export function recordBoxConsumer(it: Activation, info: BoxConsumerInfo): void {
  // Until the restart, a session reports on a server with the former config.
  if (it.pendingAdoption) return;
  const servers = listOf(info.mcp_servers).filter(isRecord);
  for (const { name, key } of listOf(profileOwnership(it.root, it.profileDir).mcpServers).filter(isOwner)) {
    const server = servers.find((other) => other.name === key);
    // A server still connecting gives no verdict, so an earlier one stays.
    if (server && server.status !== 'connecting') it.reached.set(name, server.connected === true);
  }
}
