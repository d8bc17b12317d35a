import { DASHBOARD_LEVEL } from '../../../../shared/dashboard/protocol.ts';
import { pause } from '../../../pause.ts';
import { inheritanceRecorded } from '../conversation.ts';
import { ensureSelectedModel, type RouteCheck, switchInFreshSession, verifyRoute } from '../route/confirm.ts';
import { openSessionId, sessionNotFound, type Tab } from '../tab.ts';
import { errorMessage, isDashboardSessionNotFoundError } from './errors.ts';
import { ensureRuntimeSession, reopenRuntimeSession, resumeLostSession } from './runtime.ts';

/** A local engine that has just started may need this long to know its own credentials. */
const OWNER_RETRY_MS = 150;

interface SessionNeed extends RouteCheck {
  /** Row of the message being sent: the engine gets it with the work, not as what was said before. */
  excludeUserId: string;
}

/**
 * Does work in the tab's runtime session, once that is open and proven to run the right model. When the engine has
 * lost the session, the conversation is resumed and the work is done there, once: an engine that loses it again has a
 * fault that repetition won't mend.
 */
export async function inReadySession<T>(
  tab: Tab,
  need: SessionNeed,
  work: (sessionId: string) => Promise<T>,
): Promise<T> {
  const { client } = need;
  try {
    const isNew = await ensureRuntimeSession(tab, client, need.excludeUserId);
    if (tab.session.reclaimed) throw sessionNotFound();
    await putOnSelectedModel(tab, need, isNew);
    await recordInheritance(tab);
    return await work(openSessionId(tab));
  } catch (error) {
    const { storedId } = tab.conversation;
    if (storedId === null || !isDashboardSessionNotFoundError(error)) throw error;
    await resumeLostSession(tab, client, storedId);
    if (tab.session.level >= DASHBOARD_LEVEL.durableRoute) await verifyRoute(tab, need, tab.options.sessionRoutePinned);
    else await putOnSelectedModel(tab, need, false);
    return work(openSessionId(tab));
  }
}

async function putOnSelectedModel(tab: Tab, need: SessionNeed, isNew: boolean): Promise<void> {
  try {
    if ((await ensureSelectedModel(tab, need)) === 'confirmed') return;
    await reopenRuntimeSession(tab, need.client, need.excludeUserId);
    await switchInFreshSession(tab, need);
  } catch (error) {
    const starting = isNew && errorMessage(error) === 'runtime-identity-unavailable';
    if (!starting || tab.options.connectionMode !== 'local') throw error;
    await pause(OWNER_RETRY_MS);
    await verifyRoute(tab, need, true);
  }
}

/** A conversation that had to be made anew keeps what was shown of it. */
async function recordInheritance(tab: Tab): Promise<void> {
  const { storedId, inherited } = tab.conversation;
  if (inherited.length === 0 || storedId === null) return;
  tab.setConversation(inheritanceRecorded(tab.conversation));
  // The work matters more than the record of what stood before it.
  await window.ostrelAPI.recordSessionContinuation(storedId, [...inherited], tab.options.profile).catch(() => {});
}
