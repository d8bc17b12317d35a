/*
 * Reads and sets the default model of a remote engine. Reading prefers the library's active row
 * and otherwise puts the default together from the model options. Setting checks support and
 * ownership, notes the earlier default if no API mode was asked for, sends one write, and then
 * reads back until model, endpoint and mode all match. The order matters, since whatever can
 * refuse cheaply or needs the old state has to come before the write.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { DASHBOARD_LEVEL } from '../../../../shared/dashboard/protocol.ts';
import { MANAGED_CAPABILITY_SET, type ManagedSlot } from '../../../../shared/models/managed-route.ts';
import {
  isSameModelAndEndpoint,
  type ModelConfig,
  normalizeLibraryApiModeField,
} from '../../../../shared/models/model-route.ts';
import type { RouteOwnershipEvidence } from '../../../../shared/models/route-ownership.ts';
import { fieldsOf, listOf } from '../../../../shared/record.ts';
import { RemoteError } from '../../failure.ts';
import { ManagedRuntimeOwnerUnavailableError } from '../../model-change.ts';
import { namedProfile, type RemoteRequestConfig } from '../address.ts';
import { remoteRequestJson } from '../request.ts';
import { firstNumber, firstText } from '../values.ts';
import { assertModelMutationSupported, readModelOptions, remoteModelLibraryRows } from './library.ts';
import { currentProviderRow, remoteLibraryApiModeField } from './rows.ts';

const REMOTE_RUNTIME_OWNER_TIMEOUT_MS = 8000;
/**
 * Limits when another read may start. A read already under way is still finished, so the whole can
 * take longer.
 */
const READ_BACK_MS = 5000;
const READ_BACK_PAUSE_MS = 250;

/** An engine is given a managed route only when it carries the same capability set as this application. */
async function assertRemoteManagedRuntimeOwner(
  config: RemoteRequestConfig,
  slot: ManagedSlot,
): Promise<RouteOwnershipEvidence> {
  const options = { timeoutMs: REMOTE_RUNTIME_OWNER_TIMEOUT_MS };
  // No answer proves nothing either.
  const reply = fieldsOf(await remoteRequestJson(config, '/v1/runtime/capabilities', options).catch(() => null));
  const { id, version, slots } = fieldsOf(reply.managed);
  // All four must hold, and a missing level counts as 0. The engine must also list this very slot,
  // not just the right set and version.
  const isProved =
    (firstNumber(reply.desktop_contract) ?? 0) >= DASHBOARD_LEVEL.durableRoute &&
    id === MANAGED_CAPABILITY_SET.id &&
    version === MANAGED_CAPABILITY_SET.version &&
    listOf(slots).includes(slot);
  if (!isProved) throw new ManagedRuntimeOwnerUnavailableError();
  return { match: true, capabilitySetId: id, capabilitySetVersion: version, code: 'runtime-identity-match' };
}

/** The profile's default model there. */
export async function remoteGetModelConfig(config: RemoteRequestConfig): Promise<ModelConfig> {
  // The prefix marks the row that is the default; without such a row the options decide.
  const active = (await remoteModelLibraryRows(config))?.find((row) => row.id.startsWith('remote:active:'));
  if (active) {
    const { provider, model, baseUrl, apiMode } = active;
    return { provider, model, baseUrl, ...(apiMode !== undefined && { apiMode }) };
  }
  const options = await readModelOptions(config);
  const { provider, baseUrl } = currentProviderRow(options);
  const { present, value: apiMode } = remoteLibraryApiModeField(options);
  // A mode that is present is kept even when it is empty, and an absent one leaves no `apiMode`
  // property at all.
  return { provider: provider || 'auto', model: firstText(options.model) ?? '', baseUrl, ...(present && { apiMode }) };
}

const label = ({ provider, model }: ModelConfig) => `${provider || 'unknown'}/${model || 'unknown'}`;

/** Resolves once the engine shows the new default. Nothing is rolled back, and the request is never sent twice. */
export async function remoteSetModelConfig(
  config: RemoteRequestConfig,
  wanted: ModelConfig,
  managedSlot?: ManagedSlot | null,
): Promise<true> {
  assertModelMutationSupported(config);
  if (managedSlot) await assertRemoteManagedRuntimeOwner(config, managedSlot);
  const asked = normalizeLibraryApiModeField(wanted.apiMode);
  // Has to be read before the write, after which the engine may already show the new default.
  // Skipped when a mode was asked for, as nothing would use it.
  const previous = asked.present ? undefined : await remoteGetModelConfig(config);

  const { provider, model, baseUrl } = wanted;
  const body = {
    scope: 'main',
    provider,
    model,
    base_url: baseUrl,
    profile: namedProfile(config),
    api_mode: asked.value,
  };
  const reply = fieldsOf(await remoteRequestJson(config, '/api/model/set', { method: 'POST', body }));
  // The earlier mode carries over only if model and endpoint stay the same; another model may need
  // another mode.
  const kept = previous && isSameModelAndEndpoint(previous, wanted) ? previous.apiMode : undefined;
  // What was asked for comes first, then the kept mode, then the reply's. From zai/old to zai/new
  // with no mode asked, a reply of `chat_completions` decides. An empty mode counts as an answer,
  // since `??` passes over only null and undefined.
  const apiMode = asked.value ?? kept ?? remoteLibraryApiModeField(reply).value;
  // The write has gone out by now, so this error doesn't mean that the engine kept its old
  // default.
  if (apiMode === undefined) throw new RemoteError('model-mode-unconfirmed', { wanted: label(wanted) });

  // The pause is the loop's last clause, so the first read follows the write at once. A read that
  // fails ends the loop with its own error.
  for (const end = performance.now() + READ_BACK_MS; ; await wait(READ_BACK_PAUSE_MS)) {
    const active = await remoteGetModelConfig(config);
    if (isSameModelAndEndpoint(active, wanted) && (active.apiMode ?? '') === apiMode) return true;
    // Tested after the comparison, so at least one read takes place and the error can name the
    // model that was last seen.
    if (performance.now() >= end) {
      throw new RemoteError('model-not-switched', { wanted: label(wanted), active: label(active) });
    }
  }
}
