/** What can go wrong with an engine on another machine. Each has its words in `remote.failures`. */
export type RemoteFailureCode =
  | 'url-missing'
  | 'url-invalid'
  | 'key-missing'
  | 'key-refused'
  | 'unreachable'
  | 'timeout'
  | 'redirected'
  | 'rejected'
  | 'too-large'
  | 'not-an-engine'
  | 'unknown-profile'
  | 'connection-changed'
  | 'dashboard-disabled'
  | 'dashboard-unconfigured'
  | 'dashboard-wants-sign-in'
  | 'dashboard-no-socket'
  | 'tunnel-chat-disabled'
  | 'gateway-awaits-restart'
  | 'ssh-unconfigured'
  | 'ssh-missing'
  | 'ssh-bad-login'
  | 'ssh-host-key-changed'
  | 'ssh-login-refused'
  | 'ssh-failed'
  | 'ssh-no-python'
  | 'ssh-no-engine'
  | 'ssh-port-foreign'
  | 'ssh-profile-unverified'
  | 'ssh-file-busy'
  | 'ssh-library-damaged'
  | 'ssh-gateway-stopped'
  | 'ssh-gateway-without-key'
  | 'ssh-needs-dashboard'
  | 'list-stuck'
  | 'list-too-many-rows'
  | 'list-too-many-pages'
  | 'list-changed'
  | 'model-changes-unsupported'
  | 'model-reads-need-dashboard'
  | 'model-writes-need-dashboard'
  | 'model-row-invalid'
  | 'model-mode-unconfirmed'
  | 'model-not-switched';

/** Failures that every road to the engine would meet. They say nothing against the dashboard, so no other is tried. */
const OF_EVERY_ROAD: readonly RemoteFailureCode[] = [
  'key-refused',
  'unreachable',
  'timeout',
  'unknown-profile',
  'not-an-engine',
  'redirected',
  'connection-changed',
];

export const barsEveryRoad = (code: RemoteFailureCode | undefined): boolean =>
  !!code && (OF_EVERY_ROAD.includes(code) || code.startsWith('ssh-'));

/** Of something that may have left before the line broke: it can have been carried out all the same. */
export const saysNothingOfOutcome = (code: RemoteFailureCode | undefined): boolean =>
  code === 'unreachable' || code === 'timeout';

/** What a look at an address found before it is saved. */
export interface RemoteFinding {
  code: RemoteFailureCode;
  /** In the user's language. */
  text: string;
  /** An engine is there, and some of it works all the same. */
  usable: boolean;
}

/** The one code of every read of conversations over SSH that failed, or whose answer came too late. */
export const SSH_HISTORY_UNAVAILABLE = 'ssh-history-source-unavailable';
