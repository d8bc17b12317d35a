/*
 * Answers the page's requests about signing in and out, deleting the account, leaving recovery and
 * the login gate. What changes the login runs inside withAuthMutation, so two changes don't
 * overlap. The status, the sign-in, the sign-out and the gate share one ended-login object, and so
 * agree on whether a refused login still holds its root open. A refusal that the cloud module
 * reports goes into that same object and is then told by the gate.
 */
import type { accountsChannels } from '../../bridge/channels/accounts.ts';
import type { Served } from '../../bridge/index.ts';
import type { AccountDeleteReply, RootSwitchResult } from '../../shared/account.ts';
import {
  authAvailable,
  captureAuthDeleteControlCompletion,
  decideCloudLoginGate,
  forgetLoginEnding,
  getLoginPolicy,
  isRootLocked,
  loadSession,
  loginEnding,
  loginGateSeen,
  markLoginGateSkipped,
  noteLoginEnding,
  rootUnavailable,
  sendCode,
  withAuthMutation,
} from '../accounts/index.ts';
import { managedLoginRequired, onLoginRefused } from '../cloud/index.ts';
import { isRemoteMode } from '../engine-state/index.ts';
import { type RootExit, recoveryGuest, recoveryRestart } from '../root-switch/index.ts';
import { getRootState } from '../roots/index.ts';
import { createEndedLogin } from './ended-login.ts';
import type { SignInParts } from './parts.ts';
import { deleteSignedInAccount, endLogin, signOut } from './sign-out.ts';
import { readAuthStatus } from './status.ts';
import { signIn } from './verify.ts';
import { currentWorkIdentity, type WorkParts } from './work-identity.ts';

/**
 * Read anew at each call, as the lock can change while the handlers stay. A locked root skips the
 * chat check of a sign-in, and its gate can't be dismissed.
 */
const isLocked = () => rootUnavailable() || isRootLocked();

/** The account is this machine's matter, wherever the engine runs. */
export function createSignInHandlers(parts: SignInParts & WorkParts): Served<typeof accountsChannels> {
  // The state is looked at inside the mutation, when the turn is held. A start that wasn't
  // deferred gets 'not-in-recovery', and `way` isn't called.
  const outOfRecovery = (way: (exit: RootExit) => Promise<RootSwitchResult>) => () =>
    withAuthMutation<RootSwitchResult>(async () =>
      getRootState()?.startupDeferred ? way(parts.exit) : { ok: false, error: 'not-in-recovery' },
    );

  // One for these handlers: the ended token and the time of the last use live in its closure.
  const ended = createEndedLogin(parts);

  // The page may not ask for the status again, and the root would stay open with nobody signed in.
  onLoginRefused((why) => {
    // The reason is noted before the end is set going, since that end can restart the application.
    // endWhenLeft returns at once, and does nothing for a login that it already knows as ended.
    noteLoginEnding(why);
    ended.endWhenLeft(() => endLogin(parts));
  });

  return {
    everywhere: {
      'auth-status': () => readAuthStatus(parts, ended),
      'auth-send-code': (phone, consent) => sendCode(phone, consent === true),
      // The chat check stands outside withAuthMutation, so a server that is slow to say holds up
      // no other change of the login.
      async 'auth-verify'(phone, code) {
        // Before the code is used: a sign-in ends the engine's processes, and mostly restarts Quorvel.
        if (!isLocked() && (await ended.isChatAtWork())) return { ok: false, error: 'chat-at-work' };
        return withAuthMutation(async () => {
          const reply = await signIn(parts, ended, phone, code);
          // A failed reply keeps the noted ending: 'login-not-attributed' comes with ok false and
          // is still to be told after the restart.
          if (reply.ok) forgetLoginEnding();
          return reply;
        });
      },
      'auth-login-ending': loginEnding,
      'auth-note-use': ended.noteUse,
      'auth-logout': () => withAuthMutation(() => signOut(parts, ended)),
      'auth-delete-account': () =>
        withAuthMutation(async () => {
          // Captured before the await, while the deletion hasn't begun to change the login.
          const complete = captureAuthDeleteControlCompletion();
          // The guard of the requests opens the envelope.
          return complete(await deleteSignedInAccount(parts)) as AccountDeleteReply;
        }),
      'auth-recovery-restart': outOfRecovery(recoveryRestart),
      'auth-recovery-guest': outOfRecovery(recoveryGuest),

      'login-gate-status': async () =>
        decideCloudLoginGate({
          rootLocked: isLocked(),
          usesLocalBackend: !isRemoteMode(),
          authAvailable: authAvailable(),
          relayActive: parts.relayActive(),
          // It would cover what the ended login still waits for.
          hasSession: loadSession() !== undefined && (!managedLoginRequired() || (await ended.isHeld())),
          policy: getLoginPolicy(),
          seen: loginGateSeen() && !loginEnding(),
        }),
      'login-gate-dismiss'() {
        // Comes first, so that a refusal leaves both the skip mark and the noted ending as they
        // were.
        if (isLocked()) return { ok: false, error: 'root-locked' };
        markLoginGateSkipped();
        // The mark alone isn't enough: `seen` above stays false as long as an ending is noted.
        forgetLoginEnding();
        return { ok: true };
      },
      'org:current': () => currentWorkIdentity(parts),
    },
  };
}
