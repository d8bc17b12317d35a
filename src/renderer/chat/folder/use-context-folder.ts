import { useEffect, useLayoutEffect, useState } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { mediaPlace } from '../../../shared/media.ts';
import { t } from '../../i18n/index.ts';
import { createStore, useStore, withChanges } from '../../store.ts';
import { toast } from '../../ui/index.ts';
import { useLatest } from '../../use-latest.ts';
import { all, onWindowEvent, raise } from '../../window-events.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import type { DashboardChatTransport } from '../transport/index.ts';
import { folderFault } from './nearest-folder.ts';

const REFUSALS = {
  busy: 'failedBusy',
  unavailable: 'failedUnavailable',
  rejected: 'failedConnection',
  connection: 'failedConnection',
};

interface FolderState {
  path: string | null;
  /** It is known to be missing or unreadable. */
  unavailable: boolean;
  /** Read from the store or chosen by the user. Until then "no folder" only means "not known", and is never stored. */
  known: boolean;
}

interface ContextFolderInput {
  profile: string;
  activity: ChatRunActivity;
  initialSessionId: string | null;
  sessionId: string | null;
  /** Absent until the connection has been read. */
  mode?: ConnectionMode;
}

type Switcher = Pick<DashboardChatTransport, 'switchContextFolder'>;

/** Only this machine's folders are looked for before each message; a question that fails proves nothing. */
export async function isFolderGone(path: string, mode: ConnectionMode | undefined): Promise<boolean> {
  return mode === 'local' && (await window.ostrelAPI.canReadDirectory(path).catch(() => true)) === false;
}

export type ContextFolder = ReturnType<typeof useContextFolder>;

/** A chat's folder: read with its conversation, stored with it, and looked for once it is the chat's. */
export function useContextFolder({ profile, activity, initialSessionId, sessionId, mode }: ContextFolderInput) {
  const [folder] = useState(() => createFolder(initialSessionId === null, activity));
  const { path, unavailable, known } = useStore(folder.state);
  const beginChoice = useLatest();

  useLayoutEffect(() => {
    if (sessionId === null) folder.beginAnew();
  });

  useEffect(() => {
    if (initialSessionId !== null) void folder.read(initialSessionId, profile);
  }, [folder, initialSessionId, profile]);

  // The sidebar's menu moves conversations too.
  useEffect(
    () =>
      onWindowEvent('ostrel-session-context-folder-changed', () => {
        if (sessionId !== null) void folder.read(sessionId, profile);
      }),
    [folder, sessionId, profile],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: another path is the reason to store.
  useEffect(() => {
    if (sessionId !== null && known && !activity.closing) folder.store(sessionId, profile);
  }, [folder, sessionId, profile, path, known, activity]);

  // A chat may come from elsewhere, with its folder: a share is looked at only once its user wants something of it.
  useEffect(() => {
    if (path === null || mediaPlace(path) !== 'local') return;
    void isFolderGone(path, mode).then((gone) => gone && folder.markUnavailable(path));
  }, [folder, path, mode]);

  // A folder may come back: whoever returns to the window, or does anything in it, is held up no longer.
  useEffect(() => {
    if (path === null || !unavailable) return;
    const lookAgain = () => void isFolderGone(path, mode).then((gone) => gone || folder.markUnavailable(path, false));
    return all(
      onWindowEvent('focus', lookAgain),
      onWindowEvent('keydown', lookAgain),
      onWindowEvent('pointerdown', lookAgain),
    );
  }, [folder, path, mode, unavailable]);

  async function applyContextFolderSelection(next: string, transport: Switcher): Promise<void> {
    const isNewest = beginChoice(); // A folder on a slow drive may answer long after another one was chosen.
    const refuse = (text: string) =>
      void toast(t(`chat.contextFolderSwitch.${text}`), { tone: 'bad', id: 'context-folder-switch' });
    const isGone = mode === 'ssh' ? Boolean(await folderFault(next)) : await isFolderGone(next, mode);
    if (activity.closing || !isNewest()) return;
    if (isGone) return refuse('failedUnavailable');
    const result = await transport.switchContextFolder(next);
    if (activity.closing || !isNewest()) return;
    if (!result.ok) return refuse(REFUSALS[result.reason]);
    folder.choose(next);
  }

  function clear(transport: Switcher): void {
    if (activity.closing) return;
    beginChoice();
    void transport.switchContextFolder(null);
    folder.choose(null);
  }

  return { path, unavailable, known, markUnavailable: folder.markUnavailable, applyContextFolderSelection, clear };
}

function createFolder(isNew: boolean, activity: ChatRunActivity) {
  const api = window.ostrelAPI;
  const state = createStore<FolderState>({
    path: (isNew && activity.choices.folder) || null,
    unavailable: false,
    known: isNew,
  });
  const change = (next: Partial<FolderState>) => state.update((now) => withChanges(now, next));
  let begunWith = activity.choices;
  /** What the store holds, as far as this page knows. */
  let stored: { sessionId: string; path: string | null } | undefined;
  /** Raised by whatever makes a reading that is under way out of date. */
  let edits = 0;
  let writing = 0;

  return {
    state,
    /** On another engine a new chat has what was chosen for it there. */
    beginAnew(): void {
      if (begunWith === activity.choices) return;
      begunWith = activity.choices;
      edits += 1;
      change({ path: begunWith.folder ?? null, unavailable: false, known: true });
    },
    choose(path: string | null): void {
      edits += 1;
      activity.choices.folder = path;
      change({ path, unavailable: false, known: true });
      raise('chat-choice-made');
    },
    markUnavailable(path: string, unavailable = true): void {
      if (path === state.get().path) change({ unavailable });
    },
    async read(sessionId: string, profile: string): Promise<void> {
      if (writing > 0) return;
      const begun = ++edits;
      const path = await api.getSessionContextFolder(sessionId, profile).catch(() => undefined); // It stays unknown.
      // A choice that couldn't be stored isn't undone by a store that still holds the same.
      if (path === undefined || begun !== edits || (stored?.sessionId === sessionId && stored.path === path)) return;
      stored = { sessionId, path };
      change(path === state.get().path ? { known: true } : { path, unavailable: false, known: true });
    },
    store(sessionId: string, profile: string): void {
      const { path } = state.get();
      if (writing === 0 && stored?.sessionId === sessionId && stored.path === path) return;
      if (stored?.sessionId !== sessionId && path === null && isNew && writing === 0) return; // A new one has none.
      edits += 1;
      writing += 1;
      api
        .setSessionContextFolder(sessionId, path, profile)
        .then(() => {
          stored = { sessionId, path };
          raise('ostrel-session-context-folder-changed', { sessionId });
        })
        .catch(() => {}) // The chat works in the folder all the same; it only won't remember it.
        .finally(() => writing--);
    },
  };
}
