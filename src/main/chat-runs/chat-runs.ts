import { randomUUID } from 'node:crypto';
import type { chatChannels } from '../../bridge/channels/chat.ts';
import type { Served } from '../../bridge/index.ts';
import type { Caller } from '../../platform/types.ts';
import type { LegacyAnswer, LegacySend, RedirectOutcome } from '../../shared/chat/legacy-road.ts';
import { authBusy, loadSession, rootTransition, rootUnavailable } from '../accounts/index.ts';
import { managedLoginRequired, managedRelayEnv, mayUseManagedCloudChat } from '../cloud/index.ts';
import { isBackendUpdateInFlight, isRemoteMode } from '../engine-state/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { captureRootLease } from '../roots/index.ts';
import { type ChatRun, carryRun, type RunParts } from './run.ts';

export interface ChatRunsParts extends RunParts {
  /** Answers a question that stays true until the data root or the connection settings change. */
  captureContext(): () => boolean;
}

/** The turns that the main process carries, by the ids that the page gave them. */
export function createChatRuns(parts: ChatRunsParts) {
  const activeRuns = new Map<string, ChatRun>();
  let pendingSends = 0;

  async function send(from: Caller, ...request: LegacySend): Promise<LegacyAnswer> {
    const [message, named, resumeSessionId, history, attachments, contextFolder, runId, override, turnId] = request;
    if (authBusy() || rootTransition.admitting) throw new Error('switch-busy');
    const profile = profileOrActive(named);
    const usesLocalBackend = !isRemoteMode();
    if (usesLocalBackend && isBackendUpdateInFlight()) throw new Error('Quorvel backend update in progress');
    const relayActive = managedRelayEnv(profile, override ?? undefined) !== null;
    const hasSession = relayActive && !!loadSession() && !managedLoginRequired();
    if (!mayUseManagedCloudChat({ usesLocalBackend, relayActive, hasSession })) throw new Error('login-required');

    // Registered before the first wait, so that a stop during the gateway's start isn't lost.
    const id = runId || `run-${randomUUID()}`;
    const run: ChatRun = {
      id,
      profile,
      from,
      ...(typeof turnId === 'string' && turnId.length <= 128 && turnId && { turnId }),
      sameRoot: captureRootLease(rootUnavailable),
      sameEngine: parts.captureContext(),
      isRegistered: () => activeRuns.get(id) === run,
      stopping: new AbortController(),
      pendingClarify: [],
    };
    abort(id);
    activeRuns.set(id, run);
    pendingSends += 1;
    try {
      const lists = { history: history ?? [], attachments: attachments ?? [] };
      const turn = { message, profile, resumeSessionId, contextFolder, override: override ?? undefined, ...lists };
      return await carryRun(run, turn, parts);
    } finally {
      pendingSends -= 1;
      if (run.isRegistered()) activeRuns.delete(id);
    }
  }

  function abort(id: string): void {
    const run = activeRuns.get(id);
    activeRuns.delete(id);
    run?.stopping.abort();
  }

  function abortAll(): void {
    for (const id of activeRuns.keys()) abort(id);
  }

  /** Only for the window that began this very turn, on the engine that it began on. */
  async function stopForClose({ window }: Caller, id: string | undefined, turnId: string): Promise<boolean> {
    const run = activeRuns.get(id ?? '');
    const isCurrent = () => !!run && run.sameEngine() && !run.from.gone;
    if (!run || run.from.window !== window || run.turnId !== turnId || !isCurrent()) return false;
    if (!run.handle) run.stopping.abort(); // nothing was sent yet
    const clean = (await run.handle?.stopForClose().catch(() => false)) ?? true; // a failed stop is no clean one
    return clean && isCurrent() && (run.isRegistered() || !activeRuns.has(run.id));
  }

  async function invokeRedirect(id: string, text: string): Promise<RedirectOutcome> {
    const redirect = activeRuns.get(id)?.handle?.redirect;
    return redirect && text.trim() ? redirect(text) : 'unsupported';
  }

  /** True once the engine has the answer; after a failure the question may be answered again. */
  async function resolvePendingClarify(requestId: string, answer: string): Promise<boolean> {
    const pending = activeRuns
      .values()
      .flatMap((run) => run.pendingClarify.map((question) => ({ question, waiting: run.pendingClarify })))
      .find(({ question }) => question.requestId === requestId);
    if (!pending) return false;
    const { question, waiting } = pending;
    waiting.splice(waiting.indexOf(question), 1);
    try {
      await question.respond(answer);
      return true;
    } catch (error) {
      console.warn('[chat] an answer did not reach the engine:', (error as Error).message);
      waiting.unshift(question);
      return false;
    }
  }

  const handlers = {
    everywhere: {
      'send-message': { fromPage: send },
      'abort-chat': {
        fromPage(from, runId, closeTurnId) {
          if (closeTurnId !== undefined && closeTurnId !== null) return stopForClose(from, runId, closeTurnId);
          return void (runId ? abort(runId) : abortAll());
        },
      },
      'redirect-chat': (request) => invokeRedirect(request?.runId ?? '', request?.text ?? ''),
      'clarify-respond': (reply) => resolvePendingClarify(reply?.requestId ?? '', reply?.answer ?? ''),
    },
  } satisfies Served<typeof chatChannels>;

  return {
    handlers,
    abortAll,
    isCarryingTurn: (profile: string) => activeRuns.values().some((run) => run.profile === profile),
    /** Counts as chat work: while there is any, the login and the data root stay as they are. */
    pendingSends: () => pendingSends,
  };
}
