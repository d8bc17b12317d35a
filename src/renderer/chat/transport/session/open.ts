/*
 * Turns a conversation into a live engine session, by resuming its stored id or by creating a
 * session seeded from the transcript. Both ways return the same shape, with `created` telling them
 * apart. Resume failures that mean a missing conversation are translated into one error type,
 * which then decides whether creating is an option; other failures reach the caller unchanged.
 */
import {
  DASHBOARD_ERROR,
  type ResumedSession,
  type RouteParams,
  type SessionInfo,
} from '../../../../shared/dashboard/protocol.ts';
import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import { routeParams } from '../route/selection.ts';
import type { Rows } from '../transcript.ts';
import { DashboardStoredSessionMissingError, errorCode, isDashboardSessionNotFoundError } from './errors.ts';
import { dashboardSeedMessagesFromTranscript } from './seed.ts';

interface OpenSessionParams {
  client: DashboardSocket;
  storedSessionId: string | null;
  selected: SessionModelOverride;
  /** The conversation's own route decides, not the chat's choice. */
  preferStoredRoute: boolean;
  profile?: string;
  contextFolder: string | null;
  rows: Rows;
  /** The row of the message that is being sent: the engine gets it with the prompt. */
  excludeSeedUserId: string;
  /** The stored conversation holds nothing that would be lost. */
  mayBeginAnew: boolean;
  beforeCreate?(): Promise<void>;
}

interface OpenedRuntimeSession {
  runtimeSessionId: string;
  storedSessionId: string;
  created: boolean;
  /** Absent when the engine doesn't say. */
  running?: boolean;
  cwd: string | null;
  level: number;
}

const SESSION_COLUMNS = 96;

/** Continues the conversation's engine session, or begins one that knows what was said so far. */
export async function ensureDashboardRuntimeSession(params: OpenSessionParams): Promise<OpenedRuntimeSession> {
  const { storedSessionId, selected, preferStoredRoute } = params;
  if (storedSessionId === null) return createSession(params);
  try {
    // An empty route sends no model fields, so the resume request doesn't ask for a switch.
    // `routeParams` gives the same for a choice that names no model.
    const route = preferStoredRoute ? {} : routeParams(selected);
    const reply = await requestStoredSessionResume(params.client, storedSessionId, params.profile, route);
    const info = reply.info ?? {};
    // The reply's own value wins even when it is false; `info` is read only if the reply has none.
    const running = reply.running ?? info.running;
    return {
      ...readInfo(info),
      runtimeSessionId: reply.session_id,
      storedSessionId: reply.stored_session_id || reply.resumed || storedSessionId,
      created: false,
      ...(typeof running === 'boolean' && { running }),
    };
  } catch (error) {
    // The error type alone isn't enough. It also wraps failures known only by their text, and
    // those leave `confirmedMissingRow` false, so they are thrown on and no second session is
    // begun.
    const gone = error instanceof DashboardStoredSessionMissingError && error.confirmedMissingRow;
    if (!gone || !params.mayBeginAnew) throw error;
    return createSession(params);
  }
}

async function createSession(params: OpenSessionParams): Promise<OpenedRuntimeSession> {
  const { client, selected, contextFolder, profile } = params;
  // The message being sent is left out of the seed, because it would otherwise reach the engine
  // twice, here and with the prompt.
  const messages = dashboardSeedMessagesFromTranscript(params.rows, params.excludeSeedUserId);
  await params.beforeCreate?.();
  const reply = await client.request('session.create', {
    cols: SESSION_COLUMNS,
    source: 'desktop',
    ...(messages.length > 0 && { messages }),
    ...(contextFolder && { cwd: contextFolder }),
    ...routeParams(selected),
    ...(profile && { profile }),
  });
  // Without a runtime id no later request could address the session. A missing stored id is less
  // serious: the runtime id takes its place below.
  if (!reply.session_id) throw new Error('session.create returned no session_id');
  return {
    ...readInfo(reply.info ?? {}),
    runtimeSessionId: reply.session_id,
    storedSessionId: reply.stored_session_id || reply.session_id,
    created: true,
  };
}

/**
 * A missing contract number becomes level 0, so callers that demand a minimum level treat a silent
 * engine as too old.
 */
function readInfo(info: SessionInfo): Pick<OpenedRuntimeSession, 'cwd' | 'level'> {
  return { cwd: typeof info.cwd === 'string' ? info.cwd : null, level: info.desktop_contract ?? 0 };
}

/** Resumes a conversation by its stored id. Fails with `DashboardStoredSessionMissingError` when it is gone. */
export async function requestStoredSessionResume(
  client: DashboardSocket,
  storedSessionId: string,
  profile: string | undefined,
  route: RouteParams = {},
): Promise<ResumedSession & { session_id: string }> {
  // The check for an id stands outside the inner function's `try`, so a malformed reply isn't
  // mistaken for a missing conversation.
  const reply = await resume();
  if (!reply.session_id) throw new Error('session.resume returned no session_id');
  return { ...reply, session_id: reply.session_id };

  async function resume(): Promise<ResumedSession> {
    try {
      // The `await` is needed here: a promise returned without it would reject outside this `try`,
      // and the error would not be translated.
      return await client.request('session.resume', {
        session_id: storedSessionId,
        source: 'desktop',
        omit_messages: true,
        cols: SESSION_COLUMNS,
        ...route,
        ...(profile && { profile }),
      });
    } catch (error) {
      // The store's code is sufficient by itself; the text check also catches engines that report
      // the loss as `session not found`, but not time-outs.
      const missing =
        errorCode(error) === DASHBOARD_ERROR.storedSessionMissing || isDashboardSessionNotFoundError(error);
      throw missing ? new DashboardStoredSessionMissingError(error) : error;
    }
  }
}
