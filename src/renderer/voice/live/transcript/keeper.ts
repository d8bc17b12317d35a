import type { BubbleMessage } from '../../../conversation/index.ts';
import { raise } from '../../../window-events.ts';
import type { VoiceHistoryWriter, VoiceHost } from '../../host.ts';
import { type SpokenRows, unlessSame } from './rows.ts';

/** "saving" is also a save that waits for the chat's turn to end. */
export type SaveState = 'idle' | 'saving' | 'retry';

interface KeeperDeps {
  host(): Pick<VoiceHost, 'acceptVoiceTranscript' | 'chat'>;
  writer: VoiceHistoryWriter;
  /** All rows of the call, also those that may still grow. */
  preview(): SpokenRows;
  onState(state: SaveState): void;
}

export type TranscriptKeeper = ReturnType<typeof createTranscriptKeeper>;

/** Shows a call's rows in the chat, and stores the closed ones in its conversation. It outlives the call until they are. */
export function createTranscriptKeeper({ host, writer, preview, onState }: KeeperDeps) {
  const savedCopies = new WeakMap<BubbleMessage, BubbleMessage>();
  let shown: SpokenRows = [];
  let pending: SpokenRows = [];
  let saved = pending;
  let phase: 'free' | 'writing' | 'failed' | 'dropped' = 'free';
  let write: (rows: SpokenRows) => Promise<void> = writer;

  function paint(): void {
    const rows = unlessSame(
      preview().map((row) => savedCopies.get(row) ?? row),
      shown,
    );
    if (rows === shown) return;
    const gone = shown.filter(({ id }) => !rows.some((row) => row.id === id)).map(({ id }) => id);
    shown = rows;
    host().acceptVoiceTranscript(rows, gone);
  }

  /** Not while a turn runs: the rows would be stored in the middle of it. */
  async function save(): Promise<void> {
    if (phase !== 'free') return;
    onState(pending === saved ? 'idle' : 'saving');
    if (pending === saved || host().chat().busy) return;
    const rows = pending;
    phase = 'writing';
    const written = await write(rows).then(
      () => true,
      () => false, // the user is asked to try again
    );
    if (phase !== 'writing') return;
    phase = written ? 'free' : 'failed';
    if (!written) return onState('retry');
    if (saved.length === 0) raise('voice-transcript-stored');
    saved = rows;
    for (const row of rows) if (!savedCopies.has(row)) savedCopies.set(row, { ...row, localOnly: false });
    paint();
    return save();
  }

  return {
    show(closed: SpokenRows): void {
      if (phase === 'dropped') return;
      paint();
      if (closed.length > 0) pending = closed;
      void save();
    },
    /** After a change of the chat: its turn may have ended. */
    follow: () => void save(),
    retry(): void {
      if (phase !== 'failed') return;
      phase = 'free';
      write = writer.retry; // for good: the first session may be gone
      void save();
    },
    /** Something was said that the store doesn't have. */
    hasUnsaved: () => phase !== 'dropped' && shown.some((row) => row.localOnly && !row.error && row.content.trim()),
    /** What it showed is no longer in the chat, which was cleared. */
    isOrphaned: () => shown.length > 0 && host().chat().rows.length === 0,
    /** The conversation is another now: nothing more is shown or stored. */
    drop(): void {
      phase = 'dropped';
      onState('idle');
    },
  };
}
