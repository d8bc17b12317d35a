import { whileBusy } from '../../../../shared/while-busy.ts';
import { createStore, withChanges } from '../../../store.ts';
import { all } from '../../../window-events.ts';
import { type ChatMessage, dbItemsToChatMessages, withoutCarriedOver } from '../../rows/index.ts';
import type { Transcript } from '../../transport/index.ts';

type Rows = readonly ChatMessage[];

interface EarlierState {
  readonly rows: Rows;
  /** The summary above which they stand. */
  readonly summary?: string;
  readonly busy: boolean;
  /** The engine has said that it has nothing more. */
  readonly ended: boolean;
}

export type ShownTranscript = ReturnType<typeof createShownTranscript>;

/**
 * The transcript as it is read: above it stands what was said before the conversation was compressed, as far as the user
 * has asked for it. The transcript itself never holds those rows, since a new engine session is told all that it holds.
 * `sessionId` is the stored session with which it began, and `readAll` waits until the transcript holds all of it.
 */
export function createShownTranscript(
  transcript: Transcript,
  sessionId: string | null,
  readAll: () => Promise<void> = async () => {},
) {
  const store = createStore<EarlierState>({ rows: [], busy: false, ended: false });
  const change = (changes: Partial<EarlierState>) => store.update((state) => withChanges(state, changes));
  let oldest = sessionId ?? '';
  let joined = { own: [] as Rows, above: [] as Rows, rows: [] as Rows };

  function rows(): Rows {
    const own = transcript.rows();
    const { rows: above, summary } = store.get();
    // A chat that was cleared has nothing to do with them.
    if (above.length === 0 || own[0]?.id !== summary) return own;
    if (joined.own !== own || joined.above !== above) joined = { own, above, rows: [...above, ...own] };
    return joined.rows;
  }

  let reading: Promise<void> | undefined;

  /** Reads the session before the oldest one that is shown. Who asks meanwhile waits for the same one. */
  function showEarlier(profile: string): Promise<void> {
    reading ??= readEarlier(profile).finally(() => {
      reading = undefined;
    });
    return reading;
  }

  async function readEarlier(profile: string): Promise<void> {
    const summary = transcript.rows()[0]?.id;
    const found = await whileBusy(
      (busy) => change({ busy }),
      () => readSessionBefore(oldest, profile),
    );
    if (!found) return change({ ended: true });
    oldest = found.sessionId;
    change({ rows: [...withoutCarriedOver(found.rows, rows()), ...store.get().rows], summary });
  }

  /** It begins with the summary of what came before. */
  const isSummedUp = () => sessionId !== null && rows()[0]?.kind === 'context_compaction';

  return {
    rows,
    subscribe: (listener: () => void) => all(transcript.subscribe(listener), store.subscribe(listener)),
    isSummedUp,
    earlier: store,
    showEarlier,
    async showAllEarlier(profile: string): Promise<void> {
      await readAll();
      while (isSummedUp() && !store.get().ended) await showEarlier(profile);
    },
  };
}

async function readSessionBefore(id: string, profile: string): Promise<{ sessionId: string; rows: Rows } | null> {
  const { getEarlierSessionSlice } = window.ostrelAPI;
  let slice = await getEarlierSessionSlice(id, profile);
  if (!slice) return null;
  const { sessionId } = slice;
  let rows = dbItemsToChatMessages(slice.items);
  while (slice?.earlier) {
    slice = await getEarlierSessionSlice(id, profile, slice.earlier);
    if (slice) rows = [...dbItemsToChatMessages(slice.items), ...rows];
  }
  return { sessionId, rows };
}
