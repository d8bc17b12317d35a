/*
 * Answers the page's requests that need only the platform or the data root: folders, files,
 * clipboard, microphone, links and quitting. Entries with `fromPage` also get the caller, whose
 * window is passed on to the dialog or the clipboard. What comes from the page is typed as unknown
 * and made into text first.
 */
import type { appChannels } from '../../bridge/channels/app.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { Caller, Platform } from '../../platform/types.ts';
import { textOf } from '../../shared/record.ts';
import { dataRootStatus } from '../accounts/index.ts';
import { getArtifactCapabilities, getRootState, ownerAccountId, readOwner } from '../roots/index.ts';

interface OwnParts {
  platform: Platform;
  openExternalUrl(address: string): void;
}

type Own = Handlers<typeof appChannels>;

/** Requests that the application itself answers, without a subsystem behind them. */
export function createOwnHandlers({ platform, openExternalUrl }: OwnParts): Own {
  const { app, dialogs, system } = platform;
  return {
    'data-root-status': () => ({ ...dataRootStatus(), ...(hidesAccount() && { hidesAccount: true }) }),
    'quit-app': app.quit,
    'open-external': openExternalUrl,
    'copy-to-clipboard': {
      fromPage: ({ window }: Caller, text: unknown, html: unknown) => system.copy(window, textOf(text), textOf(html)),
    },
    'request-microphone-access': system.askMicrophone,
    'select-folder': { fromPage: ({ window }: Caller) => dialogs.folder({ window }) },
    'pick-backup-archive': {
      fromPage: ({ window }: Caller, kind: unknown) =>
        dialogs.file({ window, name: String(kind), extensions: ['tar', 'gz', 'tgz'] }),
    },
    'pick-export-dir': { fromPage: ({ window }: Caller) => dialogs.folder({ window }) },
  };
}

/** After a sign-out in the online edition, when the offline one follows it. */
function hidesAccount(): boolean {
  const state = getRootState();
  const isOffline = getArtifactCapabilities().distribution === 'offline';
  // All three must hold: an offline edition, a guest's root, and an owner recorded in the legacy
  // root. Without a root state the second test fails, so the owner is read only when there is a
  // root to read it from.
  return isOffline && state?.decision.kind === 'guest' && ownerAccountId(readOwner(state.legacyRoot)) !== null;
}
