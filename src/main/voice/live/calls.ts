/*
 * Runs each live call from the page's request to its one end. open() starts runCall(), which
 * exchanges the page's offer for an answer, then follows the session over an output socket and
 * passes its sound to the page's port. Whatever ends a call goes through the lifetime, whose
 * finalize step logs the usage and lets go of the port, the watchers and pending requests. After
 * each wait the caller's right to the call is tested again, because the page or the data root may
 * have changed.
 */
import { randomUUID } from 'node:crypto';
import type { Caller, Port, System } from '../../../platform/types.ts';
import { fieldsOf } from '../../../shared/record.ts';
import {
  LIVE_DELEGATION_LIMIT,
  type LiveOfferReply,
  liveHandoffStages,
  type OutputCallMessage,
  type OutputCallRequest,
} from '../../../shared/voice/live.ts';
import { appendDesktopLog } from '../../log/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { onPageOrRootGone } from './caller-end.ts';
import type { LiveAccess, LiveRoute } from './credential.ts';
import { MAX_OUTPUT_TOKENS } from './instructions.ts';
import { createLiveCallLifetime } from './lifetime.ts';
import { exchangeLiveOffer } from './offer.ts';
import { attachLiveOutput } from './output-socket.ts';
import { amountOf, createLiveCallUsage } from './usage.ts';

const FIGURES = ['count', 'p95Ms', 'maxMs', 'matched', 'unmatched'];

interface LiveCallDeps extends LiveAccess, Pick<System, 'proxyFor'> {
  service: string;
}

/** The main process's side of all live calls. */
export function createLiveCalls(deps: LiveCallDeps) {
  const activeLiveCalls = new Set<(reason: string) => void>();
  let liveQuitting = false;
  return {
    open(caller: Caller, port: Port, request: OutputCallRequest): void {
      const valid = deps.hold(caller);
      if (liveQuitting || !valid()) port.close();
      else runCall(deps, { caller, port, request, valid, activeLiveCalls });
    },
    /** Doesn't wait for the service: each call's usage is logged as far as it is known. */
    finishLiveCallsOnQuit(): void {
      // Set before the calls are finished, so that none can be opened after them.
      liveQuitting = true;
      // A copy, since finalize() deletes from the set.
      for (const finish of [...activeLiveCalls]) finish('app-quit');
    },
  };
}

interface Call {
  caller: Caller;
  port: Port;
  request: OutputCallRequest;
  valid(): boolean;
  activeLiveCalls: Set<(reason: string) => void>;
}

function runCall(
  { service, credential, proxyFor }: LiveCallDeps,
  { caller, port, request, valid, activeLiveCalls }: Call,
) {
  const cancellation = new AbortController();
  const { signal } = cancellation;
  const usage = createLiveCallUsage();
  const callId = randomUUID();
  // The records belong to the root that paid, also when another has taken its place.
  const home = enginePaths.OSTREL_HOME;
  const log = (tag: string, record: object) =>
    appendDesktopLog('info', [tag, JSON.stringify({ callId, ...record })], home);
  // Unknown until the service has answered. Without it there is nothing to bill, so finalize()
  // logs neither usage nor playback.
  let sessionId: string | undefined;
  let closeSession: (() => void) | undefined;
  let playbackLogged = false;

  const lifetime = createLiveCallLifetime({
    // Goes straight to deliver(), because post() sends nothing once the call is no longer active.
    stop: (stopped) => deliver({ stopped }),
    close: () => closeSession?.(),
    finalize(closeReason) {
      activeLiveCalls.delete(lifetime.finish);
      if (sessionId !== undefined) {
        log('GPT_LIVE_USAGE', { sessionId, closeReason, ...usage.snapshot() });
        if (!playbackLogged) log('GPT_LIVE_PLAYBACK', { sessionId, status: 'unavailable' });
      }
      cancellation.abort();
      stopWatching();
      port.close();
    },
  });
  // Before there is a session nothing needs winding down, so the call finishes at once.
  const drain = (reason: string) => (sessionId === undefined ? lifetime.finish(reason) : lifetime.drain(reason));

  function deliver(message: OutputCallMessage): boolean {
    try {
      port.post(message);
      return true;
    } catch {
      return false; // the page is gone
    }
  }

  function post(message: OutputCallMessage): void {
    // The test comes before the sending: nothing reaches a page that has lost its right to the
    // call. Failing either one drains the call.
    if (lifetime.active && !(valid() && deliver(message))) drain('root-invalidated');
  }

  function hear(message: unknown): void {
    if (!valid() || !lifetime.active) return;
    const { type, stage, metrics } = fieldsOf(message);
    // Only stages from the known list are logged, so the page can't write text of its own into the
    // log.
    if (type === 'handoff' && liveHandoffStages.some((known) => known === stage)) log('GPT_LIVE_HANDOFF', { stage });
    if (type !== 'finish') return;
    const figures = FIGURES.map((name) => [name, amountOf(fieldsOf(metrics)[name])]);
    // All five figures or none: if amountOf() gives null for one, the record is left out, and
    // finalize() logs 'unavailable' in its place.
    playbackLogged = sessionId !== undefined && figures.every(([, value]) => value !== null);
    if (playbackLogged) log('GPT_LIVE_PLAYBACK', { sessionId, ...Object.fromEntries(figures) });
    drain('renderer-finished');
  }

  async function follow(route: LiveRoute, id: string): Promise<void> {
    // Set before the socket is attached: from here on drain() winds the session down, and
    // finalize() logs it.
    sessionId = id;
    log('GPT_LIVE_START', {
      sessionId,
      profile: request.account.profile,
      model: route.liveModel,
      delegationModel: route.delegationModel,
      delegationLimit: LIVE_DELEGATION_LIMIT,
      maxOutputTokens: MAX_OUTPUT_TOKENS,
    });
    closeSession = await attachLiveOutput({
      service,
      key: route.key,
      sessionId,
      signal,
      proxyFor,
      onFrame: (audio) => post({ audio }),
      onUnavailable: () => post({ referenceUnavailable: true }),
      observe(event) {
        usage.event(event);
        if (event.type === 'session.closed') lifetime.finish('session-closed');
      },
    });
    // The call may have ended while the socket was being attached. The lifetime's close step found
    // no closeSession then, so it is made up for here.
    if (!lifetime.active) closeSession?.();
  }

  async function exchange(): Promise<LiveOfferReply> {
    const route = await credential(caller, request.account);
    if (!route || !valid()) return { error: 'noAccount' };
    const reply = await exchangeLiveOffer(service, route, request, signal);
    // An answer that arrives after the call's end, or under another root, isn't followed.
    if (!valid() || signal.aborted) return { error: 'superseded' };
    // The call goes on without its output socket.
    if ('answer' in reply) follow(route, reply.sessionId).catch(() => post({ referenceUnavailable: true }));
    return reply;
  }

  activeLiveCalls.add(lifetime.finish);
  // Must be in place before the exchange starts, as finalize() calls stopWatching().
  const stopWatching = onPageOrRootGone(caller, drain);
  port.onClose = () => drain(caller.gone ? 'renderer-destroyed' : 'port-closed');
  port.onMessage = hear;
  void exchange()
    .catch((): LiveOfferReply => ({ error: 'exchangeFailed' })) // a request that isn't one
    .then((reply) => {
      // The reply goes out before an error finishes the call, since finishing closes the port.
      post({ reply });
      if ('error' in reply) lifetime.finish('exchange-failed');
    });
}
