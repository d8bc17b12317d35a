import { DASHBOARD_LEVEL, type ModelOptions } from '../../../../shared/dashboard/protocol.ts';
import { DashboardRequestTimeoutError, type DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import { isSameEndpoint } from '../../../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl, LOCAL_PRESETS } from '../../../../shared/models/providers.ts';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import { fieldsOf, listOf, textOf, textsOf } from '../../../../shared/record.ts';
import { t } from '../../../i18n/index.ts';
import { errorMessage } from '../session/errors.ts';
import { openSessionId, type Tab } from '../tab.ts';
import { DashboardRouteMismatchError, dashboardModelMatches, normalizedApiMode } from './proof.ts';
import { dashboardClientRouteIdentity, dashboardModelConfigValue } from './selection.ts';

/** A busy engine makes its list of models late. The prompt isn't held up for longer than this. */
const MODEL_OPTIONS_TIMEOUT_MS = 8000;

/**
 * Puts a session on the chosen model where the engine has no account of a session's whole route. What it says of its
 * models takes that place; the oldest tell names only, and so can't be held to an address.
 */
export async function putOlderEngineOn(
  tab: Tab,
  client: DashboardSocket,
  selected: SessionModelOverride,
  { isLastTry }: { isLastTry: boolean },
): Promise<'confirmed' | 'needs-fresh-session'> {
  const { session } = tab;
  const provesAddress = session.level >= DASHBOARD_LEVEL.address;
  const isProvable = (options: ModelOptions) => provesAddress || isKnownByName(selected, options);
  const choice = dashboardClientRouteIdentity(selected);
  const runs = (wanted: SessionModelOverride, live: ModelOptions) =>
    provesAddress ? provesRoute(wanted, live) : session.switchedTo === choice && dashboardModelMatches(wanted, live);
  try {
    const before = await readOptions(tab, client);
    if (!isProvable(before)) throw new Error(t('chat.engineTooOld'));
    const wanted = { ...selected, provider: providerInEngine(selected, before) };
    if (runs(selected, before) || runs(wanted, before)) return 'confirmed';
    // An endpoint of the user's own comes, and goes, with the opening of a session.
    const custom = selected.provider === 'custom' || isCustom(before.provider);
    if (custom && !isLastTry) return 'needs-fresh-session';

    await requestSwitch(tab, client, wanted, before);
    session.switchedTo = choice;
    const live = await readOptions(tab, client);
    if (runs(wanted, live)) return 'confirmed';
    if (isLastTry) throw new DashboardRouteMismatchError(wanted, live);
  } catch (error) {
    if (error instanceof DashboardRequestTimeoutError && isProvable({})) {
      console.warn('[dashboard] the engine is too busy to confirm its model:', error.method);
      return 'confirmed';
    }
    if (isLastTry || !isDashboardSlashWorkerExitError(error)) throw error;
  }
  return 'needs-fresh-session';
}

/** A provider's own address, the usual one or the one that the engine has for it, says no more than its name. */
function isKnownByName({ provider, baseUrl, apiMode }: SessionModelOverride, options: ModelOptions): boolean {
  if (isCustom(provider) || apiMode) return false;
  const listed = providersOf(options).find(({ id }) => id.toLowerCase() === provider.toLowerCase());
  return ['', canonicalProviderBaseUrl(provider), listed?.address].some((own) => isSameEndpoint(own, baseUrl));
}

/** What the engine could run, in its own ids. */
function providersOf({ providers }: ModelOptions) {
  return listOf(providers)
    .map(fieldsOf)
    .map(({ slug, models, is_current, api_url, base_url, baseUrl }) => ({
      id: textOf(slug),
      models: textsOf(models),
      isCurrent: is_current === true,
      address: textOf(api_url) || textOf(base_url) || textOf(baseUrl),
    }))
    .filter(({ id }) => id !== '');
}

function readOptions(tab: Tab, client: DashboardSocket): Promise<ModelOptions> {
  return client.request('model.options', { session_id: openSessionId(tab) }, { timeoutMs: MODEL_OPTIONS_TIMEOUT_MS });
}

async function requestSwitch(tab: Tab, client: DashboardSocket, wanted: SessionModelOverride, before: ModelOptions) {
  const session_id = openSessionId(tab);
  const value = dashboardModelConfigValue(wanted);
  if (tab.session.level < DASHBOARD_LEVEL.modelSwitch) {
    await client.request('slash.exec', { session_id, command: `model ${value}` });
    return;
  }
  const reply = await client.request('config.set', { session_id, key: 'model', value });
  if (reply.confirm_required) {
    throw new DashboardRouteMismatchError(wanted, before, reply.confirm_message || reply.warning || '');
  }
  if (reply.warning) console.warn('[dashboard] model switch:', reply.warning);
}

const isCustom = (provider: unknown): boolean => /^custom(:|$)/i.test(textOf(provider).trim());

function provesRoute(selected: SessionModelOverride, live: ModelOptions): boolean {
  const isBothCustom = isCustom(selected.provider) && isCustom(live.provider) && live.model?.trim() === selected.model;
  const mode = typeof live.api_mode === 'string' ? normalizedApiMode(live.api_mode) : undefined;
  return (
    (isBothCustom || dashboardModelMatches(selected, live)) &&
    (selected.baseUrl === '' || isSameEndpoint(selected.baseUrl, live.base_url)) &&
    mode !== undefined &&
    (!selected.apiMode || selected.apiMode === mode)
  );
}

/** The switch names a provider and no address, so a server of the user's own needs the id that the engine has for it. */
function providerInEngine({ provider, model, baseUrl }: SessionModelOverride, options: ModelOptions): string {
  if (provider !== 'custom') return provider;
  const known = providersOf(options);
  const current = ({ isCurrent }: (typeof known)[0]) => isCurrent;
  const withModel = ({ models }: (typeof known)[0]) => models.includes(model);
  if (baseUrl === '') {
    const own = known.filter(({ id }) => isCustom(id) && id !== 'custom');
    return (own.find(withModel) ?? own.find(current))?.id ?? provider;
  }
  const there = known.filter(({ address }) => isSameEndpoint(address, baseUrl));
  const found = there.find(current) ?? there.find(withModel) ?? there[0];
  return (found ?? LOCAL_PRESETS.find((preset) => isSameEndpoint(preset.baseUrl, baseUrl)))?.id ?? provider;
}

/** The engine ran the command in a process of its own, which ended. The session's next one does better. */
function isDashboardSlashWorkerExitError(error: unknown): boolean {
  return /slash worker.*(exited|timed out|failed|closed pipe)/is.test(errorMessage(error));
}
