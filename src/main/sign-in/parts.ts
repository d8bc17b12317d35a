import type { CleanFlags } from '../../shared/account.ts';
import type { RootExit } from '../root-switch/index.ts';

/** What a change of the login needs of the rest of the application. */
export interface SignInParts {
  exit: RootExit;
  /** While true, a login is undone that leaves processes with the credentials of before. */
  relayActive(): boolean;
  /** `switched`: the relay works for the new login. */
  reprovisionAfterLogin(): Promise<CleanFlags & { switched: boolean }>;
  revertAfterLogout(): Promise<CleanFlags>;
  /** A login has learnt its account: what was cached under its token is that account's. */
  migrateCatalogScope?(from: string, to: string): unknown;
  notifyChatReadinessInvalidated(): void;
}
