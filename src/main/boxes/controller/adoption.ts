/** From "saved" to "in effect": the engines restart, and a chat then tells what they really run on. */
import { leadsToBoxModel } from '../../../shared/boxes/model-route.ts';
import { type BoxMcpRow, type BoxModelRow, FEATURE_SERVICES } from '../../../shared/boxes/snapshot.ts';
import type { BoxConsumerInfo } from '../../../shared/boxes/status.ts';
import { isSameEndpoint, type ModelRoute } from '../../../shared/models/model-route.ts';
import { isRecord, listOf } from '../../../shared/record.ts';
import { profileOwnership } from '../../box-manifest/index.ts';
import { type Activation, isOccupied, isUsable, readVersion } from './activation.ts';
import { hasRuntime, restartRuntime } from './admission.ts';
import { isRestartOwed, markRestartOwed } from './owed-restart.ts';

const CODES = {
  ready: 'runtime-pending',
  busy: 'runtime-background-busy',
  unknown: 'runtime-activity-unavailable',
  failed: 'runtime-restart-failed',
};

const awaitsAdoption = (row: BoxMcpRow) => row.state === 'pending' && row.stage === 'awaiting-adoption';

export const isRouteOf = ({ providerKey: key, modelName, baseUrl }: BoxModelRow, route: ModelRoute) =>
  key !== undefined && leadsToBoxModel(route, { provider: key, model: modelName, baseUrl });

/** After a write: whether a running engine still has what was there before. */
export function runtimeAdoption(it: Activation): 'pending' | 'ready' {
  const version = it.version();
  if (version !== it.baseline) {
    if (!hasRuntime(it.engines, it.state.profile)) it.pendingAdoption = undefined;
    else if (it.pendingAdoption?.version !== version) it.pendingAdoption = { version, restarted: false };
    markRestartOwed(it.profileDir, it.pendingAdoption?.restarted === false);
  }
  return it.pendingAdoption ? 'pending' : 'ready';
}

/** Takes up the restart that an earlier activation didn't get to. */
export function resumeAdoption(it: Activation): void {
  if (!isRestartOwed(it.profileDir)) return;
  if (it.state.connectedSerial && hasRuntime(it.engines, it.state.profile))
    it.pendingAdoption = { version: it.version(), restarted: false };
  else markRestartOwed(it.profileDir, false);
}

export function rebasePendingAdoption(it: Activation, version: string): void {
  if (!it.pendingAdoption || it.pendingAdoption.version === version) return;
  it.pendingAdoption = { version, restarted: false };
  const { snapshot } = it.state;
  if (!snapshot) return;
  for (const model of snapshot.models) model.configured = false;
  for (const row of snapshot.mcpServers ?? []) {
    if (row.state === 'configured')
      Object.assign(row, { state: 'pending', stage: 'awaiting-adoption', code: undefined });
  }
  for (const name of ['models', 'video', 'knowledgeBase'] as const) {
    if (['configured', 'partial'].includes(snapshot.features[name].state))
      snapshot.features[name] = { state: 'pending' };
  }
}

export async function adoptPreparedRuntime(it: Activation): Promise<void> {
  if (!it.pendingAdoption || isOccupied(it) || !isUsable(it) || it.engines.chatWork() > 0) return;
  const version = readVersion(it);
  if (version === undefined) return;
  rebasePendingAdoption(it, version);
  const pending = it.pendingAdoption;
  if (pending.restarted) return;
  const outcome = await restartRuntime(it, version).catch(() => 'failed' as const); // The next attempt begins anew.
  if (it.pendingAdoption !== pending || !it.current()) return;
  pending.restarted = outcome === 'ready';
  pending.failed = outcome === 'failed';
  if (pending.restarted) markRestartOwed(it.profileDir, false);
  const code = CODES[outcome];
  const { snapshot, phase } = it.state;
  for (const row of snapshot?.mcpServers?.filter(awaitsAdoption) ?? []) row.code = code;
  if (snapshot?.features.models.state === 'pending') snapshot.features.models.code = code;
  if (phase !== 'failed') Object.assign(it.state, { phase: 'deferred', code });
}

/** A chat on the profile's present server says what its session runs on. */
export function recordBoxConsumer(it: Activation, info: BoxConsumerInfo, route: ModelRoute): void {
  const { pendingAdoption: pending, state } = it;
  const { snapshot } = state;
  if (!pending?.restarted || !snapshot || readVersion(it) !== pending.version) return;
  const serial = snapshot.box.serialNumber;
  const { activeBoxSerial, models, mcpServers } = profileOwnership(it.root, it.profileDir);
  if (activeBoxSerial !== serial || !Array.isArray(models) || !Array.isArray(mcpServers)) return;

  for (const model of snapshot.models) {
    const key = model.providerKey;
    const isOwned = models.some((owner) => owner.key === key && owner.boxSerialNumber === serial);
    const isReported =
      [key, `custom:${key}`, 'custom'].some((name) => name === info.provider) &&
      info.model === model.modelName &&
      typeof info.base_url === 'string' &&
      isSameEndpoint(info.base_url, model.baseUrl);
    if (isOwned && isRouteOf(model, route) && isReported) model.configured = true;
  }
  const rows = snapshot.mcpServers ?? [];
  const reported = listOf(info.mcp_servers).filter(isRecord);
  const connected = reported.filter(
    (server) => server.connected === true && server.disabled === false && server.status === 'connected',
  );
  for (const row of rows.filter(awaitsAdoption)) {
    const owner = mcpServers.find(({ name, boxSerialNumber }) => name === row.name && boxSerialNumber === serial);
    if (owner && connected.some(({ name }) => name === owner.key))
      Object.assign(row, { state: 'configured', stage: undefined, code: undefined });
  }

  const serves = (names: readonly string[]) =>
    rows.some((row) => names.includes(row.name) && row.state === 'configured');
  const proved = {
    models: snapshot.models.some((model) => model.configured),
    video: serves(FEATURE_SERVICES.video),
    knowledgeBase: serves(FEATURE_SERVICES.knowledgeBase),
  };
  for (const name of ['models', 'video', 'knowledgeBase'] as const) {
    if (proved[name] && snapshot.features[name].state === 'pending') snapshot.features[name] = { state: 'configured' };
  }
  const awaitsModel = !proved.models && snapshot.models.some((model) => model.state === 'ready');
  if (awaitsModel || rows.some(awaitsAdoption)) return;
  it.pendingAdoption = undefined;
  // No session tells of its skills; the engine that was just confirmed has read them with the rest.
  const { skills } = snapshot.features;
  if (skills.state === 'pending') skills.state = snapshot.failedSkills ? 'partial' : 'configured';
  if (state.phase !== 'failed')
    Object.assign(state, { phase: 'ready', code: undefined, lastSyncAt: new Date().toISOString() });
}
