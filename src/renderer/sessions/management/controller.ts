/*
 * Holds what is open for a conversation (menu, rename field, deletion question) in one store and
 * announces finished changes through a second one. An operation goes through run, which lets one
 * work at a time and turns a failure into words; on success the operation calls publish, which
 * updates the pinned rows, then the listeners, then a renamed tab. The flag `current` tells
 * whether the owner is still served, and is asked again after waits before anything is published
 * or focused. Focus returns by what the last openAt noted.
 */
import { t } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { plainly, refusalOf } from '../../refusal.ts';
import { createStore, withChanges } from '../../store.ts';
import { dismissToast, isPress, toast } from '../../ui/index.ts';
import { projectLabels } from '../project-labels.ts';
import { type SessionManagementChange, withChange } from './changes.ts';
import { createOperations } from './operations.ts';
import type { Pins } from './pins.ts';
import { placeInList, returnFocus } from './return-focus.ts';
import type { ManagementView, MenuTarget, OpenSessions, SessionOwner } from './types.ts';

/**
 * The errors share one id, so a single dismissal clears whichever action failed before.
 */
const ERROR_TOAST = 'session-management-error';
/** Of how many conversations, the latest ones, the projects are offered. */
const PROJECTS_FROM = 500;
/**
 * The keys are spelled out with undefined so that spreading this overwrites what was open; an
 * empty object would leave it standing.
 */
const NOTHING_OPEN = { menu: undefined, deleting: undefined, rename: undefined };

export type SessionManagementController = ReturnType<typeof createSessionManagement>;

/**
 * The menu of a conversation and what it does, for all lists. It serves one owner: another profile or connection gets
 * another controller, and what is still under way in this one then changes nothing.
 */
export function createSessionManagement(owner: SessionOwner, pins: Pins, tabs: OpenSessions) {
  const store = createStore<ManagementView>({ busy: false, projects: new Map(), pinnedRows: [] });
  const changes = createStore<SessionManagementChange | undefined>(undefined);
  const view = store.get;
  const show = (next: Partial<ManagementView>) => store.set(withChanges(view(), next));
  /** Only these are surely this owner's: a copied profile has conversations of the same ids. */
  const ownPins = new Set<string>();
  let current = true;
  // Both this and `nearest` are noted by openAt and read by goBack, when the row itself may
  // already have left its list.
  let openedByPress = false;
  let nearest: string[] = [];
  const pinReads = createLatest();
  // The operations get a function instead of the flag's value, which would stay true for them
  // after the owner has gone.
  const operations = createOperations(owner, () => current, publish);

  const goBack = (target: MenuTarget) => returnFocus(target, nearest, openedByPress ? tabs.goOnTyping : undefined);

  function publish(change: SessionManagementChange): void {
    if (!current) return;
    // A read of the pins that is under way may hold the state before this change, and would bring
    // back an old title or a deleted row.
    pinReads.forget();
    show({ pinnedRows: withChange(view().pinnedRows, change) });
    changes.set(change);
    if (change.kind === 'rename') tabs.handleSessionRenamed(change.id, owner.profile, change.title);
  }

  // The toast offers the menu of the same target again, and opening it takes the toast away.
  function showError(text: string, target: MenuTarget): void {
    const action = { label: t('navigation.management'), run: () => openAt(target) };
    toast(text, { id: ERROR_TOAST, tone: 'bad', durationMs: null, action });
  }

  // Does nothing while another operation runs or the source is unknown. The failure is caught here
  // so that `busy` is cleared either way, even when the owner has changed and nobody is told.
  // Renaming passes its own `failed`, to show the words at the field instead of in a toast.
  async function run(target: MenuTarget, operation: () => Promise<void>, failed = showError): Promise<void> {
    if (!current || view().busy || !owner.source) return;
    dismissToast(ERROR_TOAST);
    show({ busy: true });
    await operation().catch((failure) => current && failed(wordsFor(failure), target));
    show({ busy: false });
    if (current) goBack(target);
  }

  async function openAt(target: MenuTarget): Promise<void> {
    if (!current || view().busy) return;
    // How the menu was asked for and where its row stands are noted before the view changes. Only
    // after a press is goOnTyping handed on for the way back.
    openedByPress = isPress();
    nearest = placeInList(target);
    dismissToast(ERROR_TOAST);
    show({ ...NOTHING_OPEN, menu: target });
    if (owner.source === 'local') void readProjects();
    // A folder of null is already an answer, namely no project, so only undefined leads to a read.
    if (owner.source !== 'local' || target.contextFolder !== undefined) return;
    const folder = await window.ostrelAPI.getSessionContextFolder(target.id, owner.profile).catch(() => undefined);
    // Compared by identity: an answer for a menu that was closed, or opened since for another
    // target, is dropped.
    if (!current || view().menu !== target) return;
    // The catch above turns a failed read into undefined, which is neither null nor a string and
    // so ends in the error.
    if (folder === null || typeof folder === 'string') show({ menu: { ...target, contextFolder: folder } });
    else showError(t('navigation.sessionMenu.folderReadFailed'), target);
  }

  // A blank folder becomes an empty list, which flatMap drops: " /a " counts as "/a", and "  " as
  // none.
  async function readProjects(): Promise<void> {
    const { listCachedSessions } = window.ostrelAPI;
    const latest = await listCachedSessions(PROJECTS_FROM, 0, owner.profile, 'sidebar').catch(() => undefined);
    // Without an answer those of the last opening stay.
    if (latest) show({ projects: projectLabels(latest.flatMap((row) => row.contextFolder?.trim() || [])) });
  }

  // While an operation runs only the menu goes, because the rename field or deletion question may
  // belong to that operation.
  function dismiss(): void {
    show(view().busy ? { menu: undefined } : NOTHING_OPEN);
    if (!view().busy) dismissToast(ERROR_TOAST);
  }

  function close(what: 'rename' | 'deleting'): void {
    // Read before the view is cleared, since the target is gone from it afterwards. If nothing was
    // open, the focus stays where it is.
    const target = what === 'rename' ? view().rename?.target : view().deleting;
    show({ [what]: undefined });
    if (target) goBack(target);
  }

  // Without an open rename this does nothing, so an error that arrives late can't bring the field
  // back.
  function changeRename(next: { value?: string; error?: string }): void {
    const { rename } = view();
    if (rename) show({ rename: { ...rename, ...next } });
  }

  // A blank or unchanged title closes the field without a request: " Plan " for a chat called
  // "Plan" is unchanged. The field closes only after a success, so a refused title stays there to
  // be corrected.
  async function confirmRename(): Promise<void> {
    const { rename, busy } = view();
    if (!rename || busy) return;
    const title = rename.value.trim();
    if (title === '' || title === rename.target.title) return close('rename');
    const save = () => operations.rename(rename.target, title).then(() => close('rename'));
    await run(rename.target, save, (error) => changeRename({ error }));
  }

  // Only null refuses the question; an empty list of folders lets it through.
  function askToDelete(target: MenuTarget): void {
    if (target.deletionFolders !== null) show({ deleting: target });
    else
      showError(
        t(`sessions.deletionStatus.${target.deletionUpgradeRequired ? 'upgradeRequired' : 'unverified'}`),
        target,
      );
  }

  /** These sessions were deleted: they leave the lists, the pins and the tabs. */
  function recordDeletion(sessionIds: string | readonly string[], profile: string): void {
    if (!current || !owner.source || profile !== owner.profile) return;
    // Flattening takes both forms: "a" and ["a"] each give the set of "a".
    const ids = new Set([sessionIds].flat());
    // Pins not known to be this owner's stay, as the same id may be pinned for another profile.
    for (const id of ids) if (ownPins.has(id)) setPin(id, false);
    publish({ kind: 'delete', ids });
    for (const id of tabs.openSessionIds(profile)) if (ids.has(id)) tabs.handleSessionDeleted(id, profile);
  }

  function setPin(id: string, pinned: boolean): void {
    if (pinned && owner.source) ownPins.add(id);
    else ownPins.delete(id);
    pins.updatePin(id, pinned);
  }

  // Whether to pin is decided by the pins as they are now, not by the target. The focus doesn't
  // wait for the read that follows.
  function togglePin(target: MenuTarget): void {
    setPin(target.id, !pins.get().has(target.id));
    goBack(target);
    void followPins();
  }

  /** Reads the pinned conversations, and moves the pin of one that was compressed to the session it goes on in. */
  async function followPins(): Promise<void> {
    if (!owner.source || owner.source === 'remote' || pins.get().size === 0) return;
    const isNewest = pinReads.begin();
    // After a failure the pinned rows stay as they are, until the next refresh of a list.
    const found = await window.ostrelAPI.followSessions([...pins.get()], owner.profile).catch(() => undefined);
    if (!found || !current || !isNewest()) return;
    // If "a" was compressed into "b", then "b" is pinned before "a" is released, so the
    // conversation is never without a pin. An "a" that was unpinned during the read is skipped, or
    // the answer would pin it again.
    for (const { askedId, session } of found) {
      if (askedId === session.id || !pins.get().has(askedId)) continue;
      setPin(session.id, true);
      setPin(askedId, false);
    }
    // Two pins that lead to the same session give one row.
    const pinnedRows = [...new Map(found.map(({ session }) => [session.id, session])).values()];
    // Each read brings new objects, so they are compared by content, and an equal answer leaves
    // the view alone.
    if (JSON.stringify(pinnedRows) !== JSON.stringify(view().pinnedRows)) show({ pinnedRows });
  }

  return {
    owner,
    pins,
    tabs,
    get: store.get,
    subscribe: store.subscribe,
    isCurrent: () => current,
    /** It serves until the returned function is called. */
    serve(): () => void {
      // Set here as well as at creation, so a controller that was stopped can serve again.
      current = true;
      return () => {
        current = false;
        dismissToast(ERROR_TOAST);
      };
    },
    onChange: (hear: (change: SessionManagementChange) => void) =>
      changes.subscribe(() => {
        const change = changes.get();
        if (change) hear(change);
      }),
    openAt,
    closeMenu: () => show({ menu: undefined }),
    dismiss,
    togglePin,
    followPins,
    beginRename: (target: MenuTarget) => show({ rename: { target, value: target.title } }),
    // Typing clears the error of the last attempt.
    setRenameValue: (value: string) => changeRename({ value, error: undefined }),
    confirmRename,
    cancelRename: () => close('rename'),
    moveToProject: (target: MenuTarget, folder: string | null) => run(target, () => operations.move(target, folder)),
    moveToNewFolder: (target: MenuTarget) => run(target, () => operations.moveToNewFolder(target)),
    exportRecord: (target: MenuTarget) => run(target, () => operations.exportRecord(target)),
    askToDelete,
    closeDeletion: () => close('deleting'),
    recordDeletion,
  };
}

/** A bare code means nothing to the user, but helps whoever is asked about it. */
function wordsFor(failure: unknown): string {
  const said = plainly(refusalOf(failure));
  const general = t('navigation.sessionMenu.operationFailed');
  // "not-found" is put in brackets after the general words, "Disk full" is shown as it is, and an
  // empty text leaves the general words alone.
  return /^[a-z]+(-[a-z]+)+$/.test(said) ? `${general} (${said})` : said || general;
}
