import { DASHBOARD_ERROR, DASHBOARD_LEVEL, type DashboardNotification } from '../../../../shared/dashboard/protocol.ts';
import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import { continuedAs, created, gone, lost } from '../conversation.ts';
import { routeParams, selectedRoute } from '../route/selection.ts';
import { assertRunOpen, mayBeginAnew, reportRunning, runtimeSession, type Tab } from '../tab.ts';
import { hasWork } from '../turns.ts';
import { applyContextFolderToSession, sameContextFolder } from './context-folder.ts';
import { DashboardContextFolderUnavailableError, DashboardStoredSessionMissingError } from './errors.ts';
import { ensureDashboardRuntimeSession, requestStoredSessionResume } from './open.ts';
import { dashboardContinuationItemsFromTranscript } from './seed.ts';

/**
 * Gives the tab a runtime session for its conversation, in the chat's folder. `excludeUserId` is the row of the
 * message being sent. True when the conversation was newly made.
 */
export async function ensureRuntimeSession(
  tab: Tab,
  client: DashboardSocket,
  excludeUserId: string,
  keepsRoute = !tab.options.sessionRoutePinned,
): Promise<boolean> {
  const { contextFolder: folder, isContextFolderGone } = tab.options;
  if (folder && (await isContextFolderGone?.(folder))) throw new DashboardContextFolderUnavailableError(folder);
  assertRunOpen(tab);
  // An engine that is at work again can go on, and closing its session would end that work.
  if (tab.session.mustReopen && !hasWork(tab.turns)) await leave(tab, client);
  const isNew =
    tab.session.id === null && (await whileOpening(tab, () => open(tab, client, excludeUserId, keepsRoute)));
  await bindContextFolder(tab, client);
  return isNew;
}

/** The conversation is to go on in a fresh session. Closing this one would end what the engine is at. */
export function mustLeaveSession(tab: Tab): void {
  if (hasWork(tab.turns)) throw sessionBusy();
  tab.session.mustReopen = true;
}

export const sessionBusy = () => Object.assign(new Error('session busy'), { code: DASHBOARD_ERROR.busy });

/** Leaves the runtime session and opens the conversation in a fresh one, on the chat's choice of model. */
export async function reopenRuntimeSession(tab: Tab, client: DashboardSocket, excludeUserId: string): Promise<void> {
  mustLeaveSession(tab);
  await ensureRuntimeSession(tab, client, excludeUserId, false);
}

/** The engine no longer knows the runtime session: the conversation goes on in another. */
export async function resumeLostSession(tab: Tab, client: DashboardSocket, storedId: string): Promise<void> {
  await whileOpening(tab, () => resume(tab, client, storedId));
  await bindContextFolder(tab, client);
}

async function resume(tab: Tab, client: DashboardSocket, storedId: string): Promise<void> {
  const { options } = tab;
  const route = options.sessionRoutePinned ? routeParams(selectedRoute(options)) : {};
  const { session_id, info } = await requestStoredSessionResume(client, storedId, options.profile, route);
  const level = info?.desktop_contract ?? 0;
  const provesLess = level < DASHBOARD_LEVEL.durableRoute && tab.session.level >= DASHBOARD_LEVEL.durableRoute;
  if (provesLess) throw new Error('recovered-session-route-proof-unavailable');
  tab.session = { ...runtimeSession(session_id), level };
  if (typeof info?.running === 'boolean') reportRunning(tab, info.running);
}

/** To be called when the user is told of a failure: a conversation that the engine has lost mustn't refuse them for ever. */
export function releaseMissing(tab: Tab, error: unknown): void {
  const isGone = error instanceof DashboardStoredSessionMissingError && error.confirmedMissingRow;
  if (!isGone || tab.options.isOfOtherEngine?.()) return;
  tab.session = runtimeSession();
  tab.setConversation(gone(tab.conversation));
}

/** Events may come before the reply by which their session becomes the tab's: they count after it. */
async function whileOpening<T>(tab: Tab, open: () => Promise<T>): Promise<T> {
  const early: DashboardNotification[] = [];
  tab.early = early;
  try {
    return await open();
  } finally {
    tab.early = null;
    for (const event of early) if (event.session_id === tab.session.id) tab.hear(event);
  }
}

async function open(tab: Tab, client: DashboardSocket, excludeUserId: string, keepsRoute: boolean): Promise<boolean> {
  const { conversation, options } = tab;
  const { storedId } = conversation;
  const rows = options.transcript.rows();
  const opened = await ensureDashboardRuntimeSession({
    client,
    storedSessionId: storedId,
    selected: selectedRoute(options),
    preferStoredRoute: storedId !== null && keepsRoute,
    contextFolder: options.contextFolder,
    rows,
    excludeSeedUserId: excludeUserId,
    mayBeginAnew: mayBeginAnew(tab),
    async beforeCreate() {
      if (options.connectionMode !== 'local') return;
      // A chat without the language instruction is better than none.
      await window.ostrelAPI.prepareLocalChineseReasoning(options.profile || 'default').catch(() => {});
    },
    ...(options.profile && { profile: options.profile }),
  });
  assertRunOpen(tab);

  const folder = options.contextFolder;
  const inFolder = folder !== null && opened.cwd !== null && sameContextFolder(folder, opened.cwd);
  if (opened.created && folder && !inFolder) {
    await closeSession(client, opened.runtimeSessionId);
    throw new DashboardContextFolderUnavailableError(folder);
  }

  tab.session = {
    ...runtimeSession(opened.runtimeSessionId),
    level: opened.level,
    firstPrompt: opened.created && storedId === null,
    keepsStoredRoute: !opened.created && keepsRoute,
    contextFolder: inFolder ? folder : null,
  };
  if (opened.created) {
    const inherited = storedId === null ? [] : dashboardContinuationItemsFromTranscript(rows, excludeUserId);
    tab.setConversation(created(opened.storedSessionId, inherited, lost(conversation).inPlaceOf));
  } else {
    tab.setConversation(continuedAs(conversation, opened.storedSessionId));
    options.onSessionResumed?.();
  }

  const running = opened.created ? false : opened.running;
  if (running !== undefined) reportRunning(tab, running);
  return opened.created;
}

async function bindContextFolder(tab: Tab, client: DashboardSocket): Promise<void> {
  const { session } = tab;
  const folder = tab.options.contextFolder;
  if (!folder || session.id === null || session.contextFolder === folder) return;
  const { ok } = await applyContextFolderToSession(client, session.id, folder);
  session.contextFolder = ok ? folder : null;
  if (!ok) throw new DashboardContextFolderUnavailableError(folder);
}

async function leave(tab: Tab, client: DashboardSocket): Promise<void> {
  if (tab.session.id !== null) await closeSession(client, tab.session.id);
  tab.session = runtimeSession();
}

async function closeSession(client: DashboardSocket, sessionId: string): Promise<void> {
  // The engine may have lost it already; all that matters is that it isn't used again.
  await client.request('session.close', { session_id: sessionId }).catch(() => {});
}
