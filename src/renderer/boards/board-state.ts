import {
  type CompanionTasks,
  isUnheard,
  type KanbanBoard,
  type KanbanResult,
  type KanbanTask,
  type KanbanTaskDetail,
} from '../../shared/engine/boards.ts';
import { COMMAND_TOO_LONG } from '../../shared/engine/command.ts';
import { t } from '../i18n/index.ts';
import { createLatest } from '../latest.ts';
import { refusalOf } from '../refusal.ts';
import { readItem, rootScopedKey, writeItem } from '../storage.ts';
import { createStore } from '../store.ts';

export const HQ_BOARD_SLUG = '__kavrin_hq__';
const ACTIVE_BOARD_LS_KEY = 'quorvel:kanban:active-board';

export interface BoardView {
  boards: KanbanBoard[];
  /** Absent until the chosen board was read. */
  tasks?: KanbanTask[];
  activeBoardSlug: string | null;
  showArchived: boolean;
  hqAvailable?: boolean;
  remoteUnsupported?: boolean;
  loadError?: string;
  /** Apart from `loadError`: it must outlast the refresh that puts the board right. */
  actionError?: string;
  /** The task, or the other thing, whose action is under way. */
  actionBusy?: string;
  /** What was created or moved here last: its card is drawn even where its column is too long to be drawn whole. */
  latestTaskId?: string;
  detailTaskId?: string;
  /** Null when it couldn't be read. */
  detail?: KanbanTaskDetail | null;
}

export type BoardState = ReturnType<typeof createBoardState>;

export const answerOf = <Data>(request: Promise<KanbanResult<Data>>): Promise<KanbanResult<Data>> =>
  request.then(
    (result) => (result.error === COMMAND_TOO_LONG ? { ...result, error: t('schedules.textTooLong') } : result),
    (failure) => ({ success: false, error: refusalOf(failure) }),
  );

/** What the page knows of one profile's boards. */
export function createBoardState(profile: string) {
  const api = window.ostrelAPI;
  const storageKey = rootScopedKey(ACTIVE_BOARD_LS_KEY);
  const store = createStore<BoardView>({ boards: [], activeBoardSlug: readItem(storageKey), showArchived: false });
  const change = (changes: Partial<BoardView>) => store.update((view) => ({ ...view, ...changes }));
  /** Raised by all that makes a read under way old news. */
  let revision = 0;
  let loading: Promise<void> | undefined;
  const choices = createLatest();
  let lastSwitch: Promise<unknown> = Promise.resolve();

  async function read(): Promise<Partial<BoardView>> {
    const { activeBoardSlug: chosen, showArchived, detailTaskId } = store.get();
    const listTasks = () => answerOf(api.kanbanListTasks({ includeArchived: showArchived, profile }));
    const [boards, current, listed, hq, detail] = await Promise.all([
      answerOf(api.kanbanListBoards(false, profile)),
      answerOf(api.kanbanCurrentBoard(profile)),
      chosen === HQ_BOARD_SLUG ? undefined : listTasks(),
      api.kanbanListKavrinHqTasks().catch((): CompanionTasks => ({ success: false })),
      detailTaskId && chosen !== HQ_BOARD_SLUG ? answerOf(api.kanbanGetTask(detailTaskId, profile)) : undefined,
    ]);
    if (boards.unsupportedMode) return { remoteUnsupported: true };
    if (!boards.success) return { loadError: boards.error || t('kanban.errLoadBoards') };
    const hasOffice = hq.success && hq.source !== undefined;
    const known = {
      boards: boards.data ?? [],
      hqAvailable: hasOffice,
      remoteUnsupported: false,
      loadError: undefined,
    };
    if (hasOffice && (!chosen || chosen === HQ_BOARD_SLUG)) {
      return { ...known, activeBoardSlug: HQ_BOARD_SLUG, tasks: hq.data ?? [] };
    }
    // The tasks are those of the engine's current board, whatever was chosen here.
    const activeBoardSlug = current.data?.slug ?? chosen;
    const tasks = listed ?? (await listTasks());
    if (!tasks.success) return { ...known, loadError: tasks.error || t('kanban.errLoadTasks') };
    const opened = detail && { detail: detail.data ?? store.get().detail ?? null };
    return { ...known, activeBoardSlug, tasks: tasks.data ?? [], ...opened };
  }

  /** Which boards there are, and which is the engine's, mostly stays: only other tasks than before say otherwise. */
  async function readTasks(): Promise<void> {
    const { activeBoardSlug, showArchived, detailTaskId, tasks = [] } = store.get();
    const asked = revision;
    if (activeBoardSlug === HQ_BOARD_SLUG) {
      const hq = await api.kanbanListKavrinHqTasks().catch((): CompanionTasks => ({ success: false }));
      if (asked !== revision) return;
      return hq.success && hq.source !== undefined ? change({ tasks: hq.data ?? [] }) : loadAll();
    }
    const [listed, detail] = await Promise.all([
      answerOf(api.kanbanListTasks({ includeArchived: showArchived, profile })),
      detailTaskId ? answerOf(api.kanbanGetTask(detailTaskId, profile)) : undefined,
    ]);
    if (asked !== revision) return;
    const known = new Set(tasks.map(({ id }) => id));
    const isSameBoard = listed.data?.length === known.size && listed.data.every(({ id }) => known.has(id));
    if (!isSameBoard) return loadAll();
    change({ tasks: listed.data, ...(detail?.data && { detail: detail.data }) });
  }

  /** Each read starts engine commands, so there is one at a time; who asks meanwhile gets one more after it. */
  function loadAll(): Promise<void> {
    revision += 1;
    loading ??= (async () => {
      try {
        for (let asked = -1; asked !== revision; ) {
          asked = revision;
          const found = await read();
          if (asked === revision) change(found);
        }
      } finally {
        loading = undefined;
      }
    })();
    return loading;
  }

  /** Reads the board again also after a refusal: mostly somebody else has changed it. */
  async function act<Data>(busy: string, request: () => Promise<KanbanResult<Data>>, failureKey: string) {
    change({ actionBusy: busy, actionError: undefined });
    const before = JSON.stringify(store.get().tasks);
    const result = await answerOf(request());
    const fail = () => change({ actionError: result.error || t(failureKey) });
    if (!result.success && !isUnheard(result)) fail();
    await loadAll();
    if (isUnheard(result) && !store.get().loadError && JSON.stringify(store.get().tasks) === before) fail();
    if (store.get().actionBusy === busy) change({ actionBusy: undefined });
    return result;
  }

  function remember(slug: string): void {
    revision += 1;
    writeItem(storageKey, slug);
    change({ activeBoardSlug: slug, tasks: undefined, detailTaskId: undefined, detail: undefined });
  }

  return {
    store,
    profile,
    loadAll,
    act,
    /** A poll joins the read under way; on a slow machine it would else outdate every one. */
    refresh: (cameInFront: boolean) => loading ?? (cameInFront ? loadAll() : readTasks()),
    say: (actionError?: string) => change({ actionError }),
    follow: (latestTaskId?: string) => change({ latestTaskId }),

    /** Each switch is an engine command: of two quick choices the later one must hold there, too. */
    async chooseBoard(slug: string): Promise<void> {
      const before = store.get().activeBoardSlug;
      const isNewest = choices.begin();
      const switched: Promise<KanbanResult> = lastSwitch.then(() =>
        slug === HQ_BOARD_SLUG || !isNewest() ? { success: true } : api.kanbanSwitchBoard(slug, profile),
      );
      lastSwitch = switched.catch(() => {}); // Told below.
      async function switchBoard(): Promise<KanbanResult> {
        const result = await switched;
        if (result.success && isNewest() && slug !== before) remember(slug);
        return result;
      }
      await act('board', switchBoard, 'kanban.errSwitchBoard');
    },

    /** Shows the new board, or gives why there is none. */
    async createBoard(slug: string, name: string): Promise<string | undefined> {
      const made = await answerOf(api.kanbanCreateBoard(slug, name, true, profile));
      if (made.success) {
        remember(slug);
        void loadAll();
        return undefined;
      }
      // The engine's own sentence is in English. An archived board, which no list here has, keeps its name.
      const { data: boards } = await answerOf(api.kanbanListBoards(true, profile));
      if (boards?.some((board) => board.slug === slug)) return t('kanban.slugTaken', undefined, { slug });
      return made.error || t('kanban.errCreateBoard');
    },

    showArchived(showArchived: boolean): Promise<void> {
      change({ showArchived });
      return loadAll();
    },

    showDetail(detailTaskId?: string): void {
      change({ detailTaskId, detail: undefined });
      if (detailTaskId) void loadAll();
    },
  };
}
