import { DASHBOARD_LEVEL, type PromptReceipt } from '../../../../shared/dashboard/protocol.ts';
import { DashboardRefusalError, type DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import { pause } from '../../../pause.ts';
import { assertModelHealthAvailable } from '../../failures/index.ts';
import type { ChatAttachment, ChatTurn } from '../../rows/index.ts';
import { namesTurns } from '../abilities.ts';
import { beginBoxRequest } from '../box-request.ts';
import { catchUp } from '../catch-up.ts';
import type { Connection } from '../connection.ts';
import { used } from '../conversation.ts';
import { ensureLiveLine, leaveDeadLine } from '../dead-line.ts';
import { handleEngineEvent } from '../events.ts';
import { hasUnknownPictures, holdPictures, releasePictures } from '../held-pictures.ts';
import { trimmedText } from '../payloads/text.ts';
import { dashboardClientRouteIdentity, selectedRoute } from '../route/selection.ts';
import { errorMessage } from '../session/errors.ts';
import { inReadySession } from '../session/ready.ts';
import { ensureRuntimeSession, mustLeaveSession, sessionBusy } from '../session/runtime.ts';
import { confirmVoiceTask } from '../side/voice-correction.ts';
import { profileParam, type Tab, type Unreceipted } from '../tab.ts';
import { failTurn } from '../turn-failure.ts';
import { accept, withdraw } from '../turns.ts';
import type { Prompt } from '../types.ts';
import { takeUnreceipted } from '../unreceipted.ts';
import { dashboardPromptTextWithAttachmentRefs, syncDashboardAttachmentsForSubmit } from './attachments.ts';
import { AttachmentsUnavailableError, unsentText } from './failure.ts';

/** After this long without a receipt the prompt counts as taken. */
const RECEIPT_OVERDUE_MS = 30_000;
/** The longest that a timer can be set to. */
const NO_LIMIT_MS = 2 ** 31 - 1;

/** What all steps of one prompt work with. */
interface Way {
  tab: Tab;
  connection: Connection;
  client: DashboardSocket;
  prompt: Prompt;
  /** The user, and the connection, are still those for whom it began. */
  isCurrent(): boolean;
}

/**
 * Takes one prompt to the engine, and ends with its receipt. An idle engine of this machine may be replaced before the
 * prompt leaves: then the next one gets it.
 */
export async function submitPrompt(tab: Tab, connection: Connection, prompt: Prompt): Promise<void> {
  const { identity, options } = tab;
  const client = await ensureLiveLine(tab, connection);
  try {
    await submitTo(client, tab, connection, prompt);
  } catch (error) {
    // The server has credentials of before, and answers with them in another chat. A new connection waits for that.
    const isOutdated = errorMessage(error) === 'runtime-identity-mismatch' && prompt.stage === 'preparing';
    if (isOutdated && client === connection.client) connection.drop();
    const isStill = identity === tab.identity && options.profile === tab.options.profile && !connection.client;
    const isHere = options.connectionMode === 'local' && tab.options.connectionMode === 'local';
    const wasReplaced = isStill && isHere && !client.connected && prompt.stage === 'preparing';
    if (!wasReplaced || prompt.turn.status !== 'running') throw error;
    await submitTo(await connection.ensure('prompt'), tab, connection, prompt);
  }
}

/** Goes step by step. Any may throw to keep the prompt back. */
async function submitTo(client: DashboardSocket, tab: Tab, connection: Connection, prompt: Prompt): Promise<void> {
  const { identity } = tab;
  const isCurrent = () => identity === tab.identity && client === connection.client;
  const way: Way = { tab, connection, client, prompt, isCurrent };
  assertWanted(way);
  prompt.stage = 'preparing';
  // Each step is a journey there, and this one needn't wait for the others.
  if (tab.options.connectionMode !== 'local') void namesTurns(client);
  const hasUnknown = await hasUnknownPictures(tab, connection.server);
  // To be left it must be known first.
  if (hasUnknown && tab.session.id === null) await ensureRuntimeSession(tab, client, prompt.turn.userId);
  if (hasUnknown || holdsOthers(tab.session.heldFor, prompt)) mustLeaveSession(tab);

  const imageAttached = prompt.attachments.some(isPicture);
  await inReadySession(tab, { client, excludeUserId: prompt.turn.userId, imageAttached }, async (sessionId) => {
    assertWanted(way);
    prompt.stage = 'preparing';
    const isNamed = tab.session.level >= DASHBOARD_LEVEL.durableRoute && namesTurns(client);
    await askLeave(way);
    const text = await attach(way, sessionId);
    const proof = await proveFirstPrompt(way, sessionId, text);
    beginBoxRequest(tab, prompt.turn, connection.server);
    await dispatch(way, sessionId, text, { proof, wantsName: await isNamed });
  });
  if (identity === tab.identity) handOverRoute(way);
}

/** Nothing of it goes on after a stop: what the session holds would go out with the next prompt. */
function assertWanted({ isCurrent, prompt }: Way): void {
  if (prompt.turn.status !== 'running' || !isCurrent()) throw new Error('prompt-dispatch-superseded');
}

const isPicture = (it: ChatAttachment) => it.kind === 'image';

/** A refused prompt that goes again finds its own pictures there. What became of those of another one nobody knows. */
function holdsOthers(holder: Prompt | null, { attachments }: Prompt): boolean {
  const own = attachments.filter(isPicture);
  const held = holder?.attachments.filter(isPicture);
  const isAgain = holder?.stage === 'refused' && held?.length === own.length;
  return holder !== null && !(isAgain && own.every(({ dataUrl }, index) => dataUrl === held?.[index]?.dataUrl));
}

/** Comes before the files: a session that holds those of a prompt that stayed back must be opened anew. */
async function askLeave(way: Way): Promise<void> {
  const { options, session, routeOfTurn, orgRequestOfTurn, identity } = way.tab;
  await assertModelHealthAvailable(options.profile, session.pin ?? selectedRoute(options), session.routeKind);
  await options.onBeforeWorkSubmit?.();
  assertWanted(way);
  routeOfTurn.set(way.prompt.turn, dashboardClientRouteIdentity(session.pin ?? options));
  const { orgId } = session;
  if (orgId) orgRequestOfTurn.set(way.prompt.turn, { orgId, isCurrent: () => way.tab.identity === identity });
}

/** Hands the files to the session, and gives the text that names them. */
async function attach(way: Way, sessionId: string): Promise<string> {
  const { client, prompt } = way;
  const { session } = way.tab;
  // The engine has begun something by itself meanwhile, so that the session couldn't be left.
  if (holdsOthers(session.heldFor, prompt)) throw sessionBusy();
  const files = session.heldFor ? prompt.attachments.filter((it) => !isPicture(it)) : prompt.attachments;
  if (prompt.attachments.some(isPicture)) holdPictures(way.tab, way.connection.server, prompt);
  const { handled, refs } = await syncDashboardAttachmentsForSubmit(client, sessionId, files, () => assertWanted(way));
  if (!handled) throw new AttachmentsUnavailableError();
  return dashboardPromptTextWithAttachmentRefs(prompt.text, refs);
}

/** A proof that the user of this application wrote the first prompt of a conversation. */
async function proveFirstPrompt({ tab, connection }: Way, sessionId: string, text: string): Promise<string | null> {
  const { session, options } = tab;
  const { storedId } = tab.conversation;
  if (!session.firstPrompt || storedId === null || options.connectionMode !== 'local') return null;
  const claim = { identity: connection.server, runtimeSessionId: sessionId, storedSessionId: storedId, text };
  // Without a proof the engine just doesn't note who began the conversation.
  const proof = await window.ostrelAPI
    .issueDesktopFirstSubmitProof({ profile: options.profile || 'default', ...claim })
    .catch(() => null);
  return session === tab.session ? proof : null;
}

async function dispatch(
  way: Way,
  sessionId: string,
  text: string,
  { proof, wantsName }: { proof: string | null; wantsName: boolean },
): Promise<void> {
  const { tab, client, prompt, isCurrent } = way;
  const unreceipted: Unreceipted = { turn: prompt.turn, sessionId, events: [] };
  // Taken before it leaves: the engine may have stored it by the time the socket is done with it.
  const leftAt = Date.now() / 1000;
  const boundary = {
    beforeSend() {
      const wanted = prompt.turn.status === 'running' && isCurrent() && sessionId === tab.session.id;
      if (!wanted) throw new Error('prompt-dispatch-superseded');
    },
    onSent() {
      prompt.stage = 'sent';
      prompt.turn.sentAt = leftAt;
      prompt.turn.onSent?.();
      tab.session.firstPrompt = false;
      tab.unreceipted = unreceipted;
    },
  };
  // A prompt never interrupts a running turn; steering has methods of its own.
  const params = { session_id: sessionId, text, queued: true as const, ...profileParam(tab) };
  const reply = client.request(
    'prompt.submit',
    {
      ...params,
      ...(proof && { desktop_submit_proof: proof }),
      ...(wantsName && { request_execution_receipt: true as const }),
    },
    { boundary, timeoutMs: NO_LIMIT_MS },
  );
  let receipt: PromptReceipt | undefined;
  try {
    receipt = (await Promise.race([reply, pause(RECEIPT_OVERDUE_MS)])) ?? undefined;
    if (!receipt) {
      takeUnreceipted(tab, way.connection);
      void awaitLateReceipt(way, reply);
    }
  } catch (error) {
    if (error instanceof DashboardRefusalError) noteRefusal(prompt);
    throw error;
  } finally {
    if (tab.unreceipted === unreceipted) takeReceipt(way, unreceipted, receipt);
  }
}

/** As if it had never left: the engine has nothing of it. */
function noteRefusal(prompt: Prompt): void {
  prompt.stage = 'refused';
  prompt.turn.sentAt = undefined;
  prompt.turn.onSent?.();
}

/** The prompt counts as taken, but the engine may still refuse it. */
async function awaitLateReceipt(way: Way, reply: Promise<PromptReceipt>): Promise<void> {
  const { tab, prompt } = way;
  void leaveDeadLine(way.connection, way.client);
  try {
    const receipt = await reply;
    if (way.isCurrent()) noteReceipt(way, receipt);
  } catch (error) {
    const isRefused = error instanceof DashboardRefusalError && way.isCurrent() && prompt.turn.status === 'running';
    if (!isRefused) return; // Whoever connects anew follows it.
    noteRefusal(prompt);
    failTurn(tab, prompt.turn, unsentText(error));
    tab.options.onUnsubmittedMessage?.(prompt.text, prompt.attachments, prompt.turn);
    tab.setTurns(withdraw(tab.turns, prompt.turn));
  }
}

/** Tells all who wait for the engine's word that it has the prompt. */
function noteReceipt({ tab, client, prompt }: Way, receipt: PromptReceipt): void {
  const { turn } = prompt;
  if ([prompt, null].includes(tab.session.heldFor)) releasePictures(tab);
  // An engine elsewhere carries out what it has begun, whatever ends here. A stop empties its queue.
  if (tab.options.connectionMode !== 'local' && receipt.status !== 'queued') turn.onBegun?.();
  turn.onImageInterjectionAccepted?.();
  tab.setConversation(used(tab.conversation));
  confirmVoiceTask(tab, client, turn, receipt);
}

/** Without a receipt the engine took no prompt, or never said so. */
function takeReceipt(way: Way, { turn, sessionId, events }: Unreceipted, receipt: PromptReceipt | undefined): void {
  const { tab, connection } = way;
  tab.unreceipted = null;
  if (!way.isCurrent() || sessionId !== tab.session.id) return;
  if (receipt) {
    turn.engineTurnId = trimmedText(fieldsOf(receipt.execution), 'turn_id') || undefined;
    const queued = receipt.status === 'queued' || (tab.turns.idsHold && hasWaited(turn, events));
    tab.setTurns(
      accept(
        tab.turns,
        turn,
        queued,
        events.some(({ type }) => type === 'message.complete'),
      ),
    );
    noteReceipt(way, receipt);
  }
  // Only now it is known whose these are: the new turn's, or those of the work before it.
  for (const event of events) handleEngineEvent(tab, connection, event);
  void catchUp(tab);
}

/** Whether the engine has begun and ended a turn of its own while the prompt was on its way: it was told before this one. */
function hasWaited({ engineTurnId }: ChatTurn, events: Unreceipted['events']): boolean {
  const ids = (type: string) =>
    events.flatMap((event) => (event.type === type ? trimmedText(fieldsOf(event.payload), 'turn_id') || [] : []));
  const [first] = ids('message.start');
  return engineTurnId !== undefined && first !== engineTurnId && ids('message.complete').some((id) => id === first);
}

/** The page takes the proven model as the conversation's own, which doesn't change the connection's route. */
function handOverRoute({ tab: { session, options }, connection }: Way): void {
  const { pin } = session;
  if (!pin) return;
  const identity = dashboardClientRouteIdentity(pin);
  if (options.sessionRoutePinned && identity === dashboardClientRouteIdentity(options)) return;
  connection.expectRoute(identity);
  options.onSessionRoutePinned?.(pin);
}
