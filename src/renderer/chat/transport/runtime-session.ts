/*
 * Keeps a tab attached to a runtime session on the engine and makes sure that the session works in
 * the chat's folder. `ensureRuntimeSession` opens a session only while the tab has no session id,
 * and then binds the folder. What the engine answers is written to `tab.session`, while the stored
 * id lives beside it on the tab and so survives when the runtime session is left. Reopening is
 * leaving followed by ensuring, and is refused while the tab has work.
 */
import { DASHBOARD_ERROR, DASHBOARD_LEVEL } from '../../../shared/dashboard/protocol.ts';
import { t } from '../../i18n/index.ts';
import type { DashboardGatewayClient } from './client.ts';
import { assertRunOpen } from './connection.ts';
import { selectedRoute } from './route/selection.ts';
import { applyContextFolderToSession, sameContextFolder } from './session/context-folder.ts';
import { DashboardContextFolderUnavailableError } from './session/errors.ts';
import { ensureDashboardRuntimeSession } from './session/open.ts';
import { dashboardContinuationItemsFromTranscript, dashboardSeedMessagesFromTranscript } from './session/seed.ts';
import { engineTurn, runtimeSession, type Tab } from './tab.ts';
import { hasWork, report } from './turns.ts';

/**
 * Gives the tab a runtime session for its conversation, in the chat's folder. `excludeUserId` is the row of the
 * message being sent. True when the session was newly made.
 */
export async function ensureRuntimeSession(
  tab: Tab,
  client: DashboardGatewayClient,
  excludeUserId: string,
): Promise<boolean> {
  assertRunOpen(tab);
  // An existing session id skips `open` altogether, so the result is true only if this very call
  // made the session.
  const created = tab.session.id === null && (await open(tab, client, excludeUserId));
  await bindContextFolder(tab, client);
  return created;
}

async function open(tab: Tab, client: DashboardGatewayClient, excludeUserId: string): Promise<boolean> {
  // Taken before the first wait, because `tab.storedSessionId` is overwritten below and the later
  // steps still have to know whether the conversation had a stored id at the start.
  const { storedSessionId, options } = tab;
  const rows = options.transcript.rows();
  const opened = await ensureDashboardRuntimeSession({
    client,
    storedSessionId,
    selected: selectedRoute(options),
    preferStoredRoute: storedSessionId !== null && !options.sessionRoutePinned,
    contextFolder: options.contextFolder,
    rows,
    excludeSeedUserId: excludeUserId,
    unsubmittedDraft: storedSessionId !== null && storedSessionId === tab.draftSessionId,
    ...(options.profile && { profile: options.profile }),
  });
  // The run may have ended during the request, so it is checked again before anything is written
  // to the tab.
  assertRunOpen(tab);
  // Below this the engine can't prove which model answers. Older engines join here.
  if (opened.level < DASHBOARD_LEVEL.durableRoute) throw new Error(t('chat.engineTooOld'));

  const { created } = opened;
  const folder = options.contextFolder;
  // Without a reported working folder the session doesn't count as being in the chat's folder.
  const inFolder = folder !== null && opened.cwd !== null && sameContextFolder(folder, opened.cwd);
  // A new session was already asked to start in this folder, so another one means that it can't be
  // used. It is closed before the tab learns of it. A resumed session goes on with `contextFolder`
  // null, and `bindContextFolder` moves it.
  if (created && folder && !inFolder) {
    await closeSession(client, opened.runtimeSessionId);
    throw new DashboardContextFolderUnavailableError(folder);
  }

  if (created && storedSessionId !== null)
    tab.recovered = dashboardContinuationItemsFromTranscript(rows, excludeUserId);
  tab.session = {
    ...runtimeSession(opened.runtimeSessionId),
    level: opened.level,
    firstPrompt: created && storedSessionId === null,
    keepsStoredRoute: !created && !options.sessionRoutePinned,
    contextFolder: inFolder ? folder : null,
  };
  tab.storedSessionId = opened.storedSessionId;
  // Only a new session that received no earlier messages is marked as a draft; resuming or seeding
  // clears the mark.
  const unused = created && dashboardSeedMessagesFromTranscript(rows, excludeUserId).length === 0;
  tab.draftSessionId = unused ? opened.storedSessionId : null;

  // A new session can't be running. If the engine doesn't say for a resumed one, the value stays
  // undefined and the tab's turns are left as they are.
  const running = created ? false : opened.running;
  if (running !== undefined) tab.setTurns(report(tab.turns, running, () => engineTurn(tab)));
  options.setOstrelSessionId(opened.storedSessionId);
  return created;
}

async function bindContextFolder(tab: Tab, client: DashboardGatewayClient): Promise<void> {
  const { session } = tab;
  const folder = tab.options.contextFolder;
  if (!folder || session.id === null || session.contextFolder === folder) return;
  const { ok } = await applyContextFolderToSession(client, session.id, folder);
  // After a refusal null is kept, so the next call asks again instead of taking the folder as set.
  session.contextFolder = ok ? folder : null;
  if (!ok) throw new DashboardContextFolderUnavailableError(folder);
}

/** Leaves the runtime session and opens the conversation in a fresh one. */
export async function reopenRuntimeSession(
  tab: Tab,
  client: DashboardGatewayClient,
  excludeUserId: string,
): Promise<void> {
  // Closing the session would end that work.
  if (hasWork(tab.turns)) throw Object.assign(new Error('session busy'), { code: DASHBOARD_ERROR.busy });
  // Leaving has to come first: `ensureRuntimeSession` would otherwise find the old id and keep
  // that session.
  await leaveRuntimeSession(tab, client);
  await ensureRuntimeSession(tab, client, excludeUserId);
}

export async function leaveRuntimeSession(tab: Tab, client: DashboardGatewayClient): Promise<void> {
  if (tab.session.id !== null) await closeSession(client, tab.session.id);
  tab.session = runtimeSession();
}

async function closeSession(client: DashboardGatewayClient, sessionId: string): Promise<void> {
  // The engine may have lost it already; all that matters is that it isn't used again.
  await client.request('session.close', { session_id: sessionId }).catch(() => {});
}
