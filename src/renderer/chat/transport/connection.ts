import type { DashboardNotification, ResumedSession } from '../../../shared/dashboard/protocol.ts';
import { DashboardSocket } from '../../../shared/dashboard/socket.ts';
import { type DashboardConnection, dashboardIdentity, SERVER_AT_WORK } from '../../../shared/dashboard/status.ts';
import { barsEveryRoad } from '../../../shared/engine/remote-failure.ts';
import { t } from '../../i18n/index.ts';
import { pause } from '../../pause.ts';
import { raise } from '../../window-events.ts';
import { signedOutText, startRefusalText } from '../failures/index.ts';
import { withdrawQuestions } from './close-question.ts';
import { gone, lost } from './conversation.ts';
import { joinsNetwork } from './far-line.ts';
import { dashboardClientRouteIdentity, selectedRoute } from './route/selection.ts';
import {
  DashboardReachableError,
  DashboardStoredSessionMissingError,
  errorMessage,
  LocalDashboardStartupError,
} from './session/errors.ts';
import { requestStoredSessionResume } from './session/open.ts';
import { assertRunOpen, mayBeginAnew, noteMissed, runtimeSession, type Tab } from './tab.ts';
import { hasWork } from './turns.ts';

const ATTEMPTS = 3;
const RETRY_STEP_MS = 400;
const AT_WORK_PAUSE_MS = 1000;
const UNAVAILABLE = 'Quorvel dashboard transport is unavailable';
const STARTUP_FAILURE = 'Local assistant could not start. This message was not sent; check the logs and retry.';

/** Whoever only follows what the engine was at starts no gateway that was stopped on an SSH host. */
type Purpose = 'prompt' | 'follow';

export interface Connection {
  /** The present client, connected or just about to hear that it no longer is; null for none. */
  readonly client: DashboardSocket | null;
  /** Names the server process behind it. */
  readonly server: string;
  /**
   * The one way to a connected client; all who ask while it is being made share it. For a new prompt the connection is
   * made anew when the page has another model, unless that would cut running work.
   */
  ensure(purpose?: Purpose): Promise<DashboardSocket>;
  /** Closes the connection. What waits for an answer on it fails; the next `ensure` resumes the session. */
  drop(): void;
  /** Gives up a connection on which nothing is heard any more, as if the far side had gone away. */
  lose(): void;
  /** Forgets also that the dashboard was found unavailable: the next one may be another. */
  reset(): void;
  /** The engine proved a model, which the page will now show as its own: that is no change of route. */
  expectRoute(identity: string): void;
}

interface ConnectionEvents {
  onEvent(event: DashboardNotification): void;
  /** The far side went away. */
  onLost(): void;
}

export function createConnection(tab: Tab, { onEvent, onLost }: ConnectionEvents): Connection {
  let client: DashboardSocket | null = null;
  let server = '';
  let connecting: Promise<DashboardSocket> | null = null;
  let unavailable = false;
  /** Another object after every `drop`: what began before is void. */
  let era = {};
  /** The model for which the connection was made, in all its spellings. */
  let routes = new Set<string>();

  const currentRoute = () => dashboardClientRouteIdentity(tab.options);

  function assertWanted(begun: object): void {
    assertRunOpen(tab);
    if (begun !== era) throw new Error('Quorvel dashboard connection was superseded');
  }

  async function connect(purpose?: Purpose): Promise<DashboardSocket> {
    const begun = era;
    let cause: unknown;
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      assertWanted(begun);
      const route = currentRoute();
      const target = await startDashboard(begun, purpose);
      const intake = createIntake(begun);
      try {
        await intake.client.connect(target.connection.wsUrl);
      } catch (error) {
        intake.client.close();
        if (begun !== era) assertWanted(begun);
        cause = error;
        await pause(RETRY_STEP_MS * attempt);
        continue;
      }
      try {
        assertWanted(begun);
        await adopt(intake, target.connection, begun);
      } catch (error) {
        intake.client.close();
        throw error;
      }
      routes = new Set(target.servesRoute ? [route] : []);
      return intake.client;
    }
    throw new DashboardReachableError(`Quorvel dashboard chat connection failed: ${errorMessage(cause)}`);
  }

  /**
   * A server at work isn't ended for the key that this chat's model needs. A message waits for that, and says so, until it
   * is taken back; whoever only looks on needs no key.
   */
  async function askForServer(begun: object, purpose?: Purpose) {
    const { profile, connectionMode } = tab.options;
    const isSending = () => tab.turns.preparing.length > 0;
    const asItIs = () => window.ostrelAPI.dashboardStatus(profile);
    for (let isWaiting = false; ; isWaiting = true) {
      const status =
        connectionMode === 'ssh' && purpose === 'follow' && !isSending()
          ? await asItIs()
          : await window.ostrelAPI.startDashboard(profile, modelOverride(tab), tab.conversation.storedId ?? undefined);
      if (isWaiting) tab.options.setToolProgress(null);
      if (status.errorCode === 'unreachable' && (await joinsNetwork())) {
        assertWanted(begun);
        continue;
      }
      if (status.error !== SERVER_AT_WORK) return { status, servesRoute: true };
      const present = isSending() ? undefined : await asItIs();
      if (present?.running) return { status: present, servesRoute: false };
      if (isSending()) tab.options.setToolProgress(t('turns.waitsForServer'));
      await pause(AT_WORK_PAUSE_MS);
      assertWanted(begun);
    }
  }

  async function startDashboard(begun: object, purpose?: Purpose) {
    const { profile, connectionMode, startupFailureMessage = STARTUP_FAILURE } = tab.options;
    const local = connectionMode === 'local';
    const profileId = profile || 'default';
    let answer: Awaited<ReturnType<typeof askForServer>>;
    try {
      answer = await askForServer(begun, purpose);
    } catch (error) {
      assertWanted(begun);
      if (!local) throw error;
      throw new LocalDashboardStartupError({ profileId }, signedOutText(error) ?? startupFailureMessage, error);
    }
    assertWanted(begun);
    const { status, servesRoute } = answer;
    if (status.running && status.connection?.wsUrl) {
      if (local) raise('local-engine-started', profileId);
      return { connection: status.connection, servesRoute };
    }

    const { logPath, error: reason, ruinedStore } = status;
    if (local) {
      const details = { ...(logPath && { logPath }), ...(reason && { reason }), ...(ruinedStore && { ruinedStore }) };
      const actualStartupFailure = status.startupFailed === true;
      const text = startRefusalText(status) ?? startupFailureMessage;
      throw new LocalDashboardStartupError({ profileId, ...details, actualStartupFailure }, text);
    }
    if (barsEveryRoad(status.errorCode)) throw new DashboardReachableError(reason || UNAVAILABLE);
    if (tab.options.fallbackOnUnavailable && !unavailable) {
      unavailable = true;
      tab.options.onDashboardUnavailable?.(reason || UNAVAILABLE);
    }
    throw new Error(reason || UNAVAILABLE);
  }

  /** A client whose events wait until its session is confirmed. */
  function createIntake(begun: object) {
    let waiting: DashboardNotification[] | null = [];
    const made = new DashboardSocket({
      onEvent(event) {
        if (begun !== era) return;
        if (waiting) waiting.push(event);
        else onEvent(event);
      },
      onClose() {
        if (begun !== era || client !== made) return;
        client = null;
        onLost();
      },
      guard(method, ended) {
        if (begun !== era) throw new Error('org-context-changed');
        if (method !== 'session.interrupt') assertRunOpen(tab);
        const opens = method === 'session.create' || method === 'session.resume';
        if (opens && !ended) tab.options.runActivity?.claim();
      },
    });
    return {
      client: made,
      /** Hands on what came meanwhile, in its order, and from then on all at once. */
      open(): void {
        const events = waiting ?? [];
        waiting = null;
        for (const event of events) onEvent(event);
      },
    };
  }

  async function adopt(intake: ReturnType<typeof createIntake>, target: DashboardConnection, begun: object) {
    const identity = dashboardIdentity(target, target.profile ?? tab.options.profile);
    const sameServer = identity === server;
    const { storedId } = tab.conversation;
    const resumed =
      tab.session.id === null || storedId === null ? undefined : await resume(intake.client, storedId, begun);
    server = identity;
    client = intake.client;
    if (resumed) takeResumedSession(resumed, sameServer);
    // What the engine has opened for a conversation that it never stored can't be found again.
    else if (!sameServer || storedId === null) tab.session = runtimeSession();
    tab.session.vision = undefined;
    if (resumed) tab.options.onSessionResumed?.();
    if (resumed) noteMissed(tab);
    if (resumed) onEvent(resumedSessionInfo(resumed));
    tab.session.reportedRoute = undefined;
    intake.open();
  }

  /** Nothing when the engine lacks a conversation that may begin anew: the next prompt makes another. */
  async function resume(made: DashboardSocket, storedId: string, begun: object): Promise<Resumed | undefined> {
    const { session } = tab;
    const unchanged = () =>
      begun === era && made.connected && session === tab.session && storedId === tab.conversation.storedId;
    try {
      const reply = await requestStoredSessionResume(made, storedId, tab.options.profile);
      if (!unchanged()) throw new Error('session-reconnect-unconfirmed');
      return reply;
    } catch (error) {
      const missing = error instanceof DashboardStoredSessionMissingError && unchanged();
      if (!missing) {
        const words = tab.options.isOfOtherEngine?.() ? 'errors.otherEngine' : 'errors.notResumed';
        throw new DashboardReachableError(t(words), { cause: error });
      }
      if (!error.confirmedMissingRow || !mayBeginAnew(tab)) throw error;
      tab.session = runtimeSession();
      tab.setConversation(tab.conversation.unused ? lost(tab.conversation) : gone(tab.conversation));
      return undefined;
    }
  }

  function takeResumedSession({ session_id, running, info }: Resumed, sameServer: boolean): void {
    // Only a turn that runs on still waits for answers, be it under another id.
    if (!sameServer || !(running ?? info?.running)) withdrawQuestions(tab);
    if (sameServer && session_id === tab.session.id) return;
    const { keepsStoredRoute } = tab.session;
    tab.session = { ...runtimeSession(session_id), level: info?.desktop_contract ?? 0, keepsStoredRoute };
  }

  function drop(): void {
    era = {};
    connecting = null;
    const dropped = client;
    client = null;
    dropped?.close();
  }

  async function ensure(purpose?: Purpose): Promise<DashboardSocket> {
    assertRunOpen(tab);
    const atRest = !hasWork(tab.turns) && !tab.view.get().backgroundPending;
    if (purpose === 'prompt' && client && atRest && !routes.has(currentRoute())) drop();
    if (client?.connected) return client;
    if (unavailable) throw new Error(UNAVAILABLE);
    // One that is being made for somebody who sends nothing may lack the model's key.
    if (connecting) return purpose === 'prompt' ? connecting.then(() => ensure(purpose)) : connecting;
    const attempt = connect(purpose).finally(() => {
      if (connecting === attempt) connecting = null;
    });
    connecting = attempt;
    return attempt;
  }

  return {
    get client() {
      return client;
    },
    get server() {
      return server;
    },
    ensure,
    drop,
    lose() {
      drop();
      onLost();
    },
    reset() {
      drop();
      unavailable = false;
      server = '';
    },
    expectRoute: (identity) => void routes.add(identity),
  };
}

type Resumed = ResumedSession & { session_id: string };

/** A resume tells what a "session.info" would, so it is handled as one. */
function resumedSessionInfo(reply: Resumed): DashboardNotification {
  const stored_session_id = reply.stored_session_id ?? reply.resumed;
  const running = reply.running ?? reply.info?.running;
  return {
    type: 'session.info',
    session_id: reply.session_id,
    payload: { ...reply.info, stored_session_id, running },
  };
}

/** The model that the engine must be able to reach: its server is started with the credentials for it. */
function modelOverride(tab: Tab) {
  const { provider, model, baseUrl, apiMode } = selectedRoute(tab.options);
  if (!provider || !model) return undefined;
  return { provider, model, baseUrl, ...(apiMode !== undefined && { apiMode }) };
}
