import { useEffect, useState } from 'react';
import { t } from '../../i18n/index.ts';
import { dismissToast, toast } from '../../ui/index.ts';
import type { ActiveTurnRef, ChatMessage } from '../rows/index.ts';
import type { StoredRows } from '../runs/index.ts';
import type { Transcript } from '../transport/index.ts';

/** A long conversation opens with its end. This fetches what came before, slice by slice, and puts it in front. */
export function createEarlierRows(transcript: Transcript, activeTurn: ActiveTurnRef, first: StoredRows['earlier']) {
  let next = first;
  let wanted = true;
  let reading: Promise<void> | undefined;

  function putInFront(earlier: readonly ChatMessage[], rows: readonly ChatMessage[]) {
    // The store may have been read meanwhile, after a lost connection; or the conversation was cleared.
    const added = new Map(rows.length > 0 ? earlier.map((row) => [row.id, row]) : []);
    for (const row of rows) added.delete(row.id);
    if (activeTurn.current) activeTurn.current.startIndex += added.size;
    return added.size > 0 ? [...added.values(), ...rows] : rows;
  }

  async function readOn(): Promise<void> {
    while (next) {
      await new Promise((resolve) => setTimeout(resolve)); // What is there is drawn first.
      const { rows: earlier, earlier: before } = await next();
      if (!wanted) throw new Error('chat-left');
      next = before;
      transcript.update((rows) => putInFront(earlier, rows));
    }
  }

  return {
    /** Fulfils once all is there, whoever asked first. After a failure, the next call goes on. */
    read(): Promise<void> {
      wanted = true;
      reading ??= readOn().finally(() => {
        reading = undefined;
      });
      return reading;
    },
    leave(): void {
      wanted = false;
    },
  };
}

export function useEarlierRows(rows: ReturnType<typeof createEarlierRows>): void {
  const [id] = useState(() => `earlier-${crypto.randomUUID()}`);
  useEffect(() => {
    let live = true;
    function read() {
      rows.read().catch(() => {
        // The main process has logged the cause.
        const action = { label: t('common.retry'), run: read };
        if (live) toast(t('reading.earlierFailed'), { id, tone: 'bad', durationMs: null, action });
      });
    }
    read();
    return () => {
      live = false;
      rows.leave();
      dismissToast(id);
    };
  }, [rows, id]);
}
