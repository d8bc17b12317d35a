import { isRecord } from '../record.ts';

/**
 * What the engine's dashboard server speaks: JSON-RPC 2.0 over one WebSocket, one JSON object a text frame.
 * A runtime session id lives as long as the server's process; a stored id names the conversation for good.
 */

/** What the engine tells without being asked. Readers take a payload that isn't an object for an empty one. */
export interface DashboardNotification {
  type: string;
  /** The runtime session that it concerns; absent for the whole connection. */
  session_id?: string;
  payload?: unknown;
}

/** The engine's own account of the route that a session answers on. */
export interface DurableRoute {
  provider?: string;
  model?: string;
  base_url?: string;
  /** Whether the route names an API mode at all. Naming an empty one is something else than naming none. */
  api_mode_present?: boolean;
  api_mode?: string;
  route_kind?: string;
  credential_slot?: string | null;
  provenance?: string;
}

export interface DashboardRouteEvidence {
  /** What the engine is able to do; grows with its releases. */
  desktop_contract?: number;
  provider?: string;
  model?: string;
  base_url?: string;
  api_mode?: string;
  /** From level 6 on. */
  route?: DurableRoute;
}

/** Before level 6, what a session runs on comes with the list of all that it could. */
export interface ModelOptions extends DashboardRouteEvidence {
  providers?: unknown;
}

export interface SessionInfo extends DashboardRouteEvidence {
  running?: boolean;
  cwd?: string;
  /** In the event only. */
  stored_session_id?: string;
  mcp_servers?: { name?: string; connected?: boolean; disabled?: boolean; status?: string }[];
  runtime_policy_capabilities?: string[];
}

/** The model that a request asks for. Left out, the conversation keeps its own. */
export interface RouteParams {
  provider?: string;
  model?: string;
  base_url?: string;
  api_mode?: string;
  supports_vision?: boolean;
}

interface SessionParams {
  session_id: string;
}

interface OpenParams extends RouteParams {
  source: string;
  profile?: string;
  cols?: number;
}

interface OpenedSession {
  session_id?: string;
  stored_session_id?: string;
  info?: SessionInfo;
}

export interface ResumedSession extends OpenedSession {
  /** Older form of `stored_session_id`. */
  resumed?: string;
  running?: boolean;
}

export interface SeedMessage {
  role: 'user' | 'assistant';
  content: string;
}

export interface PromptReceipt {
  /** "queued" behind running work, "streaming" when it runs at once. */
  status?: string;
  /** Some engines give it unasked, or without an id, or with another one than the turn's start. */
  execution?: { turn_id?: string | null; stored_session_id?: string };
}

export interface AttachReceipt {
  attached?: boolean;
  ref_text?: string;
  message?: string;
}

export interface RuntimeCapabilities {
  desktop_contract?: number;
  /** What it can do for voice calls: each counts only when it is 1. */
  realtime_voice_history?: number;
  owned_turn_redirect?: number;
  voice_playback_history?: number;
  managed?: { id?: string; version?: number; slots?: string[] } | null;
}

/** A row of a voice call, as the engine stores it. */
export interface VoiceMessage {
  role: 'user' | 'assistant';
  content: string;
  /** In seconds. */
  timestamp: number;
  platform_message_id: string;
  interrupted?: true;
}

/** Methods with what they take and what callers read of the reply. */
export interface DashboardMethods {
  'session.create': {
    params: OpenParams & { messages?: SeedMessage[]; cwd?: string };
    result: OpenedSession;
  };
  /** `session_id` is the stored id here. */
  'session.resume': { params: OpenParams & SessionParams & { omit_messages?: boolean }; result: ResumedSession };
  'session.close': { params: SessionParams; result: unknown };
  'session.interrupt': { params: SessionParams; result: { status?: string } };
  'session.steer': { params: SessionParams & { text: string }; result: { status?: string } };
  'session.route': { params: SessionParams; result: DashboardRouteEvidence };
  'model.options': { params: SessionParams; result: ModelOptions };
  'session.vision': {
    params: SessionParams & {
      provider: string;
      model: string;
      base_url: string;
      api_mode?: string;
      supports_vision: boolean | null;
    };
    result: { desktop_contract?: number; vision_policy?: string; supports_vision?: boolean | null };
  };
  'session.cwd.set': { params: SessionParams & { cwd: string }; result: { cwd?: string } };
  'config.set': {
    params: SessionParams & { key?: 'model'; value?: string } & RouteParams;
    result: { confirm_required?: boolean; confirm_message?: string; warning?: string };
  };
  'runtime.capabilities': { params: Record<string, never>; result: RuntimeCapabilities };
  'commands.catalog': { params: Record<string, never>; result: CommandCatalog };
  'image.attach_bytes': { params: SessionParams & { content_base64: string; filename: string }; result: AttachReceipt };
  'file.attach': { params: SessionParams & { name: string; data_url?: string; path?: string }; result: AttachReceipt };
  'prompt.submit': {
    params: SessionParams & {
      text: string;
      /** Wait behind running work … */
      queued?: true;
      /** … or be refused while there is some. */
      require_idle?: true;
      request_execution_receipt?: true;
      desktop_submit_proof?: string;
      profile?: string;
    };
    result: PromptReceipt;
  };
  'prompt.background': { params: SessionParams & { text: string; profile?: string }; result: { task_id?: string } };
  /** Answers with `output` and `warning`, or with a record whose `type` says what the command stands for. */
  'slash.exec': { params: SessionParams & { command: string }; result: unknown };
  'command.dispatch': { params: SessionParams & { name: string; arg: string }; result: unknown };
  'session.compress': { params: SessionParams & { focus_topic?: string }; result: unknown };
  'session.append_voice_transcript': {
    params: SessionParams & { stored_session_id: string; messages: VoiceMessage[]; desktop_submit_proof?: string };
    result: unknown;
  };
  /** Steers the named turn, or none. */
  'session.redirect_owned_turn': {
    params: SessionParams & {
      stored_session_id: string;
      expected_turn_id: string;
      correction_id: string;
      text: string;
      profile?: string;
    };
    result: { turn_id?: string; correction_id?: string; status?: string };
  };
  'clarify.respond': { params: { request_id: string; answer: string }; result: { status?: string } };
  'approval.respond': { params: SessionParams & { choice: 'once' | 'deny'; all: false }; result: unknown };
  'sudo.respond': { params: { request_id: string; password: string }; result: unknown };
  'secret.respond': { params: { request_id: string; value: string }; result: unknown };
}

export type DashboardMethod = keyof DashboardMethods;

export interface CommandCatalog {
  pairs?: [name: string, description: string][];
  categories?: { pairs?: [name: string, description: string][] }[];
  /** Other names of a command. */
  canon?: Record<string, string>;
}

/** Codes of error replies on which callers act. */
export const DASHBOARD_ERROR = {
  /** The runtime session is gone, if the message begins "session not found". */
  sessionNotFound: 4001,
  storedSessionMissing: 4007,
  busy: 4009,
  steeringUnsupported: 4010,
  folderMissing: 4016,
  notAFolder: 4017,
  sessionNotFoundToo: 4040,
} as const;

/** Levels of `desktop_contract` from which on the engine can do more. */
export const DASHBOARD_LEVEL = {
  /** A session's model is switched by a request; before, by a command like the user's. */
  modelSwitch: 3,
  /** It tells at which address, and in which API mode, a session's model answers. */
  address: 4,
  /** It proves a session's whole route. */
  durableRoute: 6,
  /** It is told whether a session's model takes images, and says so again. */
  vision: 7,
} as const;

/** The event in a frame; nothing when the frame is none. */
export function readNotification(frame: unknown): DashboardNotification | undefined {
  if (!isRecord(frame) || frame.method !== 'event' || !isRecord(frame.params)) return undefined;
  const { type, session_id, payload } = frame.params;
  if (typeof type !== 'string' || type === '') return undefined;
  return { type, ...(typeof session_id === 'string' && { session_id }), payload };
}
