import { DASHBOARD_ERROR, DASHBOARD_LEVEL, type PromptReceipt } from '../../../shared/dashboard/protocol.ts';
import { assertModelHealthAvailable } from '../failures/index.ts';
import type { ChatAttachment, ChatTurn } from '../rows/index.ts';
import type { DashboardGatewayClient } from './client.ts';
import type { Connection } from './connection.ts';
import { handleGatewayEvent } from './events.ts';
import { pause } from './pause.ts';
import { dashboardClientRouteIdentity } from './route/selection.ts';
import { ensureRuntimeSession } from './runtime-session.ts';
import { errorMessage } from './session/errors.ts';
import { ensureSelectedModel } from './session-route.ts';
import { dashboardPromptTextWithAttachmentRefs, syncDashboardAttachmentsForSubmit } from './submit/attachments.ts';
import { AttachmentsUnavailableError } from './submit/failure.ts';
import type { PreparedPrompt, PromptSteps } from './submit/prompt.ts';
import { engineTurn, type RuntimeSession, runtimeSession, type Tab } from './tab.ts';
import { accept, report } from './turns.ts';
import type { RoutePin } from './types.ts';

/** A local engine that has just started may need this long to know its own credentials. */
const OWNER_RETRY_MS = 150;

export interface PromptAttempt extends PromptSteps {
  /** The prompt left, and the engine hasn't said that it refused it. */
  readonly sent: boolean;
}

interface PromptMessage {
  turn: ChatTurn;
  text: string;
  attachments: readonly ChatAttachment[];
  /** The runtime session was made for this message. */
  sessionCreated: boolean;
}

/** What the tab does around one prompt, from the check of its model to the engine's receipt. */
export function createPromptAttempt(
  tab: Tab,
  connection: Connection,
  client: DashboardGatewayClient,
  { turn, text, attachments, sessionCreated }: PromptMessage,
): PromptAttempt {
  const { identity } = tab;
  const held: NonNullable<Tab['held']>['events'] = [];
  let sent = false;
  let draftSessionId: string | null = null;
  let proven: RuntimeSession | null = null;

  const isCurrent = () => identity === tab.identity && client === connection.client;
  const assertCurrent = () => {
    if (!isCurrent()) throw new Error('org-context-changed');
  };

  async function confirmModel(recovered: boolean): Promise<void> {
    const imageAttached = attachments.some((it) => it.kind === 'image');
    const check = { client, excludeUserId: turn.userId, imageAttached, verifyOnly: recovered };
    try {
      await ensureSelectedModel(tab, check);
    } catch (error) {
      const starting = errorMessage(error) === 'runtime-identity-unavailable' && sessionCreated && !recovered;
      if (!starting || tab.options.connectionMode !== 'local') throw error;
      await pause(OWNER_RETRY_MS);
      assertCurrent();
      await ensureSelectedModel(tab, { ...check, verifyOnly: true, requireSelectedRoute: true });
    }
  }

  return {
    get sent() {
      return sent;
    },

    async prepare(_sessionId, recovered) {
      if (tab.session.reclaimed) throw sessionNotFound();
      // A recovered session has yet to be put into the chat's folder.
      if (recovered) await ensureRuntimeSession(tab, client, turn.userId);
      await confirmModel(recovered);
      await recordContinuation(tab);
      assertCurrent();
      const sessionId = tab.session.id;
      if (sessionId === null) throw sessionNotFound();
      const { handled, refs } = await syncDashboardAttachmentsForSubmit(client, sessionId, attachments);
      if (!handled) throw new AttachmentsUnavailableError();
      return { sessionId, text: dashboardPromptTextWithAttachmentRefs(text, refs) };
    },

    async beforeSubmit() {
      const { options, session } = tab;
      await assertModelHealthAvailable(options.profile, session.pin ?? undefined);
      await options.onBeforeWorkSubmit?.();
      assertCurrent();
      tab.routeOfTurn.set(turn, session.pin ? pinIdentity(session.pin) : dashboardClientRouteIdentity(options));
    },

    async proof(prompt, recovered) {
      proven = null;
      const { session, options } = tab;
      const first = session.firstPrompt && session.id === prompt.sessionId && !recovered;
      if (!first || options.connectionMode !== 'local') return null;
      const proof = await requestProof(tab, connection.server, prompt);
      if (proof === null || !isCurrent() || session !== tab.session) return null;
      proven = session;
      return proof;
    },

    beforeDispatch() {
      const stopped = turn.status !== 'running';
      if (stopped || !isCurrent() || (proven && proven !== tab.session)) throw new Error('prompt-dispatch-superseded');
    },

    dispatched(sessionId) {
      sent = true;
      tab.session.firstPrompt = false;
      draftSessionId = tab.draftSessionId;
      tab.draftSessionId = null;
      tab.held = { sessionId, events: held };
    },

    rejected() {
      if (isCurrent()) sent = false;
    },

    receipt(receipt) {
      // Perhaps the conversation still has no prompt. Only the engine knows, when it is asked to resume it.
      const unused = !receipt && draftSessionId !== null && draftSessionId === tab.storedSessionId;
      if (unused && identity === tab.identity) tab.draftSessionId = draftSessionId;
      if (tab.held?.events !== held) return;
      const { sessionId } = tab.held;
      tab.held = null;
      if (!isCurrent() || sessionId !== tab.session.id) return;
      if (receipt) takeReceipt(tab, turn, receipt);
      // Only now it is known whose these are: the new turn's, or those of the work before it.
      for (const event of held.splice(0)) handleGatewayEvent(tab, connection, event);
    },

    recovered(sessionId, info) {
      const level = info.desktop_contract ?? 0;
      if (level < DASHBOARD_LEVEL.durableRoute) throw new Error('recovered-session-route-proof-unavailable');
      tab.session = { ...runtimeSession(sessionId), level };
      tab.draftSessionId = null;
      if (typeof info.running === 'boolean') tab.setTurns(report(tab.turns, info.running, () => engineTurn(tab)));
    },
  };
}

function takeReceipt(tab: Tab, turn: ChatTurn, { status }: PromptReceipt): void {
  const queued = status === 'queued';
  if (status === 'streaming') turn.onImageInterjectionAccepted?.();
  tab.setTurns(accept(tab.turns, turn, queued));
  // The engine is at work for somebody else.
  if (queued && turn.status === 'running' && !tab.turns.executing)
    tab.setTurns(report(tab.turns, true, () => engineTurn(tab)));
}

async function requestProof(tab: Tab, server: string, { sessionId, text }: PreparedPrompt): Promise<string | null> {
  const { storedSessionId } = tab;
  if (storedSessionId === null) return null;
  try {
    return await window.ostrelAPI.issueDesktopFirstSubmitProof({
      profile: tab.options.profile || 'default',
      identity: server,
      runtimeSessionId: sessionId,
      storedSessionId,
      text,
    });
  } catch {
    return null; // Without a proof the engine just doesn't note who began the conversation.
  }
}

/** A conversation that had to be made anew keeps what was shown of it. */
async function recordContinuation(tab: Tab): Promise<void> {
  const { storedSessionId, options } = tab;
  const items = tab.recovered.splice(0);
  if (items.length === 0 || storedSessionId === null) return;
  // The prompt matters more than the record of what stood before it.
  await window.ostrelAPI.recordSessionContinuation(storedSessionId, items, options.profile).catch(() => {});
}

/** The page's text for a proven route, once it has made it its own. */
export function pinIdentity({ provider, model, baseUrl, apiMode }: RoutePin): string {
  return dashboardClientRouteIdentity({
    provider,
    model,
    modelBaseUrl: baseUrl,
    ...(apiMode !== undefined && { modelApiMode: apiMode }),
  });
}

const sessionNotFound = () => Object.assign(new Error('session not found'), { code: DASHBOARD_ERROR.sessionNotFound });
