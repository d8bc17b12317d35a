import {
  DASHBOARD_ERROR,
  DASHBOARD_LEVEL,
  type DashboardRouteEvidence,
  type DurableRoute,
} from '../../../../shared/dashboard/protocol.ts';
import { DashboardRefusalError, type DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import { MANAGED_CAPABILITY_SET } from '../../../../shared/models/managed-route.ts';
import { type CheckedRoute, normalizeModelApiMode } from '../../../../shared/models/model-route.ts';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import {
  diagnosticSessionRoute,
  type SessionRouteKind,
  type SessionRouteRecord,
} from '../../../../shared/models/session-route.ts';
import { errorMessage } from '../session/errors.ts';
import { openSessionId, type Tab } from '../tab.ts';
import { putOlderEngineOn } from './older-engine.ts';
import { DashboardRouteMismatchError, managedRuntimeCapabilityOwnsRoute, routeMismatch } from './proof.ts';

import { dashboardClientRouteIdentity, dashboardModelConfigValue, namesModel, selectedRoute } from './selection.ts';
import { confirmVision } from './vision.ts';

export interface RouteCheck {
  client: DashboardSocket;
  imageAttached: boolean;
}

/**
 * Makes sure that the tab's session answers with the right model: the chat's choice, or for a conversation that is
 * opened again without one, the model it had. Older engines can't prove that one, so there the chat's choice holds too.
 * Some choices take only in a session that is opened with them.
 */
export async function ensureSelectedModel(tab: Tab, check: RouteCheck): Promise<'confirmed' | 'needs-fresh-session'> {
  if (isOlder(tab)) await tab.options.whenRouteKnown;
  const selected = selectedRoute(tab.options);
  if (isOlder(tab)) return namesModel(selected) ? putOlderOn(tab, check, selected, false) : 'confirmed';
  if (tab.session.keepsStoredRoute) await restoreStoredRoute(tab, check, selected);
  else if (namesModel(selected)) {
    const before = tab.session.reportedRoute ?? (await readRoute(tab, check.client));
    // An endpoint of the user's own comes with the opening of a session; the switch names provider and model only.
    const custom = selected.provider === 'custom' || /^custom/i.test(before.route?.provider ?? '');
    const live = custom ? before : await switchByName(tab, check.client, selected, before);
    if (routeMismatch(selected, live)) return 'needs-fresh-session';
    await confirmRoute(tab, check, live, selected);
  }
  return 'confirmed';
}

/** A profile may know no provider of this name: then the address must come with a new session, as for any endpoint. */
async function switchByName(
  tab: Tab,
  client: DashboardSocket,
  selected: SessionModelOverride,
  before: DashboardRouteEvidence,
): Promise<DashboardRouteEvidence> {
  try {
    return await switchRoute(tab, client, selected, before);
  } catch (error) {
    const hasOtherCause = Object.values<number | undefined>(DASHBOARD_ERROR).includes(
      (error as { code?: number }).code,
    );
    if (error instanceof DashboardRefusalError && !hasOtherCause && selected.baseUrl !== '') return before;
    throw error;
  }
}

/** The last try at the chat's choice. */
export async function switchInFreshSession(tab: Tab, check: RouteCheck): Promise<void> {
  const selected = selectedRoute(tab.options);
  if (isOlder(tab)) return void (await putOlderOn(tab, check, selected, true));
  const live = await switchRoute(tab, check.client, selected, await readRoute(tab, check.client));
  if (routeMismatch(selected, live)) throw new DashboardRouteMismatchError(selected, live.route ?? {});
  await confirmRoute(tab, check, live, selected);
}

const isOlder = ({ session }: Tab): boolean => session.level < DASHBOARD_LEVEL.durableRoute;

async function putOlderOn(tab: Tab, { client }: RouteCheck, selected: SessionModelOverride, isLastTry: boolean) {
  const outcome = await putOlderEngineOn(tab, client, selected, { isLastTry });
  if (outcome === 'confirmed') reportConverged(tab);
  return outcome;
}

/** Only checks: against the chat's choice, or that the session's own route is whole. */
export async function verifyRoute(tab: Tab, check: RouteCheck, againstChoice: boolean): Promise<void> {
  await confirmRoute(tab, check, await readRoute(tab, check.client), againstChoice ? selectedRoute(tab.options) : null);
}

async function readRoute(tab: Tab, client: DashboardSocket): Promise<DashboardRouteEvidence> {
  return client.request('session.route', { session_id: openSessionId(tab) });
}

async function restoreStoredRoute(tab: Tab, check: RouteCheck, selected: SessionModelOverride): Promise<void> {
  const { session } = tab;
  try {
    await confirmRoute(tab, check, await readRoute(tab, check.client), null);
  } catch (error) {
    if (!errorMessage(error).includes('invalid-session-route-record') || !namesModel(selected)) throw error;
    // The conversation's own route can't be kept as it is: the chat's choice takes its place.
    const switched = await requestSwitch(tab, check.client, selected);
    if (switched.confirm_required) throw new Error(switched.confirm_message || 'model-switch-confirmation-required');
    await confirmRoute(tab, check, await readRoute(tab, check.client), selected);
  }
  session.keepsStoredRoute = false;
}

/** Asks for the chosen model, unless the session runs it, and gives the engine's account of what it runs then. */
async function switchRoute(
  tab: Tab,
  client: DashboardSocket,
  selected: SessionModelOverride,
  before: DashboardRouteEvidence,
): Promise<DashboardRouteEvidence> {
  if (!routeMismatch(selected, before)) return before;
  const reply = await requestSwitch(tab, client, selected);
  if (reply.confirm_required) {
    const note = reply.confirm_message || reply.warning || '';
    throw new DashboardRouteMismatchError(selected, before.route ?? {}, note);
  }
  if (reply.warning) console.warn('[dashboard] model switch:', reply.warning);
  return readRoute(tab, client);
}

function requestSwitch(tab: Tab, client: DashboardSocket, selected: SessionModelOverride) {
  const value = dashboardModelConfigValue(selected);
  tab.session.reportedRoute = undefined;
  return client.request('config.set', { session_id: openSessionId(tab), key: 'model', value });
}

/** Checks the engine's account of the route against `selected`, or takes it as it is, and keeps it with the chat. */
async function confirmRoute(
  tab: Tab,
  check: RouteCheck,
  given: DashboardRouteEvidence,
  selected: SessionModelOverride | null,
): Promise<void> {
  const { identity } = tab;
  const assertCurrent = () => {
    if (identity !== tab.identity) throw new Error('org-context-changed');
  };
  const migrated = isNamed(given.route) ? undefined : await migrateRoute(tab, check.client, given.route);
  const evidence = migrated ? await readRoute(tab, check.client) : given;
  const { route } = evidence;
  if (!isNamed(route)) throw new Error('model-selection-required');
  const named = route.api_mode_present;
  if (typeof named !== 'boolean' || (named && typeof route.api_mode !== 'string')) {
    throw new Error('session-route-evidence-incomplete');
  }
  const mismatch = selected && routeMismatch(selected, evidence);
  if (mismatch) {
    reportMismatch(tab, selected, route, mismatch);
    throw new Error('session-route-evidence-mismatch');
  }
  const orgId = route.route_kind === 'managed' ? await proveManagedOwner(tab, check.client, route) : undefined;
  assertCurrent();
  await storeRoute(tab, route, migrated);
  assertCurrent();

  tab.session.pin = routePin(route);
  tab.session.orgId = orgId;
  if (route.route_kind) tab.session.routeKind = route.route_kind;
  if (tab.session.level >= DASHBOARD_LEVEL.vision) await confirmVision(tab, check.client, check.imageAttached);
  reportConverged(tab);
}

/** The page checks its readiness again when another model answers, not at every prompt. */
function reportConverged(tab: Tab): void {
  const route = dashboardClientRouteIdentity(tab.options);
  if (tab.session.convergedRoute === route) return;
  tab.session.convergedRoute = route;
  tab.options.onRouteConverged?.();
}

const isNamed = (route: DurableRoute | undefined): route is DurableRoute =>
  Boolean(route?.provider?.trim() && route.model?.trim());

/** An old conversation may know its model but not where it runs. The saved models tell, if just one fits. */
async function migrateRoute(tab: Tab, client: DashboardSocket, route: DurableRoute | undefined) {
  const model = route?.model?.trim();
  const { storedId } = tab.conversation;
  if (tab.options.connectionMode !== 'local' || !storedId || !model) return undefined;
  const record: SessionRouteRecord | null = await window.ostrelAPI.resolveSessionRouteMigration(
    storedId,
    model,
    tab.options.profile,
  );
  if (!record) return undefined;
  await client.request('config.set', {
    session_id: openSessionId(tab),
    provider: record.provider,
    model: record.model,
    ...(record.baseUrl && { base_url: record.baseUrl }),
    ...(record.apiModePresent && { api_mode: record.apiMode }),
  });
  return record;
}

/** Answers the organisation that pays, if one does. */
async function proveManagedOwner(tab: Tab, client: DashboardSocket, route: DurableRoute) {
  const capabilities = await client.request('runtime.capabilities', {});
  if (!managedRuntimeCapabilityOwnsRoute(capabilities, route)) throw new Error('managed-runtime-owner-unavailable');
  if (tab.options.connectionMode !== 'local') return undefined;
  const { provider, model, baseUrl, apiMode } = routePin(route);
  const evidence = await window.ostrelAPI.getRuntimeRouteOwnershipEvidence(tab.options.profile, {
    provider,
    model,
    baseUrl,
    routeKind: route.route_kind,
    credentialSlot: credentialSlot(route),
    ...(apiMode !== undefined && { apiMode }),
  });
  if (evidence.match) return evidence.orgId;
  const code = evidence.code || 'runtime-identity-mismatch';
  console.warn('[route-diagnostic]', {
    stage: 'renderer-runtime-ownership',
    code,
    sessionId: tab.session.id,
    storedSessionId: tab.conversation.storedId,
    route: diagnosticOf(route),
  });
  throw new Error(code);
}

/** Keeps the proven route with the conversation, so that it goes on with this model wherever it is opened. */
async function storeRoute(tab: Tab, route: DurableRoute, migrated: SessionRouteRecord | undefined): Promise<void> {
  const { options, session } = tab;
  const storedSessionId = tab.conversation.storedId;
  if (!storedSessionId || !route.route_kind) return;
  const managed = route.route_kind === 'managed';
  const { provider, model, baseUrl, apiMode } = routePin(route);
  const live = route.provenance === 'agent-live' ? 'agent-live' : 'agent-durable';
  const record: SessionRouteRecord = {
    schemaVersion: 2,
    sessionId: storedSessionId,
    provider,
    model,
    baseUrl,
    apiModePresent: apiMode !== undefined,
    apiMode: apiMode ?? '',
    routeKind: route.route_kind as SessionRouteKind,
    credentialSlot: credentialSlot(route),
    capabilitySetId: managed ? MANAGED_CAPABILITY_SET.id : null,
    capabilitySetVersion: managed ? MANAGED_CAPABILITY_SET.version : null,
    provenance: migrated?.provenance ?? live,
    migrationVersion: 1,
  };
  const text = JSON.stringify(record);
  if (text === session.storedRoute) return;
  const stored = await window.ostrelAPI
    .setSessionRouteRecord(storedSessionId, record, options.profile)
    .catch((error) => {
      console.warn('[dashboard] the route could not be stored', error);
      return false;
    });
  // An engine elsewhere keeps its conversations there, and this machine may have no store at all.
  if (!stored && options.connectionMode === 'local') throw new Error('session-route-persistence-failed');
  session.storedRoute = text;
}

/** Throws for an API mode that this version doesn't know. */
function routePin(route: DurableRoute): CheckedRoute {
  return {
    provider: route.provider?.trim() ?? '',
    model: route.model?.trim() ?? '',
    baseUrl: route.route_kind === 'managed' ? '' : (route.base_url?.trim() ?? ''),
    ...(route.api_mode_present && { apiMode: normalizeModelApiMode(route.api_mode) }),
  };
}

function credentialSlot({ credential_slot: slot }: DurableRoute): SessionRouteRecord['credentialSlot'] {
  return slot === 'deepseek' || slot === 'zai' ? slot : null;
}

/** The first line is watched for by the main process. */
function reportMismatch(tab: Tab, selected: SessionModelOverride, route: DurableRoute, reason: string): void {
  const { provider, model, baseUrl, apiMode } = selected;
  console.warn(`[route-diagnostic] renderer-session-route session-route-evidence-mismatch reason=${reason}`);
  console.warn('[route-diagnostic]', {
    stage: 'renderer-session-route',
    code: 'session-route-evidence-mismatch',
    sessionId: tab.session.id,
    storedSessionId: tab.conversation.storedId,
    reason,
    requested: diagnosticSessionRoute(provider, model, baseUrl, apiMode),
    observed: diagnosticOf(route),
    routeKind: route.route_kind,
    credentialSlot: route.credential_slot,
    provenance: route.provenance,
  });
}

const diagnosticOf = (route: DurableRoute) =>
  diagnosticSessionRoute(route.provider, route.model, route.base_url, route.api_mode, route.api_mode_present === true);
