/** What the main process tells the page of the login and the data root. The session token is never among it. */

export interface AccountRecord {
  accountId?: string | number;
  phone?: string;
  /** The installations that are bound to the account. */
  installs?: string[];
}

/** The end of a call to the identity service; `status` is 0 when no answer came. */
export interface IdentityApiResult<Data = Record<string, unknown>> {
  ok: boolean;
  status: number;
  data?: Data;
  error?: string;
}

/** Whether everything that held the credentials before is proved to have ended. */
export interface CleanFlags {
  workersClean: boolean;
  gatewaysClean: boolean;
}

interface AccountReply extends Partial<CleanFlags> {
  error?: string;
  /** The application restarts in a moment: nothing more can be done in this window. */
  relaunching?: boolean;
  /** With "switch-port-conflict". */
  port?: number;
}

/** With an `error`, `loggedIn` false only says that it couldn't be confirmed. */
export interface AuthStatusReply extends AccountReply {
  available: boolean;
  loggedIn: boolean;
  account?: AccountRecord;
  recoveryRequired?: boolean;
  /** The service has ended the login. Its data root stays open only as long as a chat is at work. */
  signInAgain?: true;
}

export interface AuthVerifyReply extends AccountReply {
  ok: boolean;
  /** The managed relay has changed over to the new login. */
  switching?: boolean;
  status?: number;
}

/** Why Quorvel itself has ended a login; each is a text of the sign-in form. */
export const LOGIN_ENDINGS = ['login-expired', 'login-not-attributed', 'login-of-another-account'] as const;
export type LoginEnding = (typeof LOGIN_ENDINGS)[number];

export interface AuthLogoutReply extends AccountReply {
  ok: boolean;
}

export interface AccountDeleteReply extends AccountReply {
  ok: boolean;
  deleted?: boolean;
  refundableYuan?: number;
}

export type RootSwitchResult =
  | { ok: true; relaunching: true; error?: undefined; port?: undefined }
  | { ok: false; error: string; port?: number; relaunching?: undefined };

export const POLICIES = ['off', 'skip-once', 'always', 'required'] as const;
export type LoginPolicy = (typeof POLICIES)[number];

export interface CloudLoginGateDecision {
  show: boolean;
  policy: LoginPolicy;
  /** The relay or a locked root demands the sign-in, whatever the policy says. */
  required: boolean;
}

export type SwitchBlockReason = 'remote-mode' | 'runs-active' | 'org-activity-unavailable';

export interface WorkIdentity {
  ok: true;
  kind: 'personal' | 'org';
  orgId?: string;
  switchBlocked: boolean;
  blockReason?: SwitchBlockReason;
}

export type OrgCurrentReply = WorkIdentity | { ok: false; error: 'org-status-unavailable' };

export const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65535;
