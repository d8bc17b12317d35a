import type { ConnectionMode } from '../engine/connection.ts';
import type { RemoteFailureCode } from '../engine/remote-failure.ts';

/** How to reach the dashboard server of a profile. */
export interface DashboardConnection {
  baseUrl: string;
  /** Carries the token, so it is never logged. */
  wsUrl: string;
  token: string;
  mode: ConnectionMode;
  /** Absent for the default profile. */
  profile?: string;
  /** Of a local server. */
  pid?: number;
  port?: number;
  logPath?: string;
  /** An earlier request had started this server. */
  alreadyRunning?: true;
}

/** The chat needs a key or a provider that the profile's server doesn't know, and that server is at work: ask again. */
export const SERVER_AT_WORK = 'server-at-work';

/** Answer of every start of a dashboard server, and of every question about one. */
export interface DashboardStatus {
  /** False when no dashboard can serve this configuration at all. */
  supported: boolean;
  /** True when `connection` may be used now. */
  running: boolean;
  connection?: DashboardConnection;
  logPath?: string;
  error?: string;
  /** Of an engine on another machine; `error` then has the words for it. */
  errorCode?: RemoteFailureCode;
  /** This start itself failed; it was not refused or overtaken. */
  startupFailed?: boolean;
  /** The path of the profile's store, when the start failed and that is damaged. */
  ruinedStore?: string;
  /** The relay wants a login, and there is none that the service still takes. */
  signedOut?: boolean;
  /** Why the organisation gave no token, as far as the service said. */
  orgReasons?: string[];
}

/** The first prompt of a conversation, for which the page asks a proof that the user of this application wrote it. */
export interface DesktopFirstSubmitClaim {
  /** "default" for the default profile. */
  profile: string;
  identity: string;
  runtimeSessionId: string;
  storedSessionId: string;
  text: string;
}

/** Names one live dashboard server: another process, port or token gives another text. */
export function dashboardIdentity(connection: DashboardConnection, profile = connection.profile): string {
  const { mode, pid, port, wsUrl } = connection;
  return [mode, profile, pid, port, wsUrl].map((part) => part ?? '').join('\n');
}
