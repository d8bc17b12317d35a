import type { CleanFlags } from '../../shared/account.ts';
import type { RootExit } from '../root-switch/index.ts';

/** What a change of the login needs of the rest of the application. */
export interface SignInParts {
  exit: RootExit;
  relayActive(): boolean;
  /** Whether the relay works for the new login already. */
  reprovisionAfterLogin(): Promise<boolean>;
  revertAfterLogout(): Promise<CleanFlags>;
  /** A login has learnt its account: what was cached under its token is that account's. */
  migrateCatalogScope?(from: string, to: string): unknown;
  /** The login is gone: what was typed is kept for its return, even if this process ends now. */
  keepDrafts(): void;
  notifyChatReadinessInvalidated(): void;
  /** The service had ended the login some time ago, and nobody in the window has asked for its end. */
  notifyLoginEnded(): void;
  /** Whether an engine's server works on anything. Rejects when one doesn't say. */
  isServerAtWork(): Promise<boolean>;
  /** Whether a chat, a messenger, a job or a command of any agent is at work, or a backup. Never rejects. */
  isAgentAtWork(): Promise<boolean>;
}
