import { useEffect, useState } from 'react';
import { t } from '../../i18n/index.ts';
import { dismissToast, toast } from '../../ui/index.ts';
import type { ChatMessage } from '../rows/index.ts';
import type { StoredRows } from '../runs/index.ts';
import type { ChatPage } from './page.ts';

/** A long conversation opens with its end. This fetches what came before, slice by slice, and puts it in front. */
export function useEarlierRows(page: Pick<ChatPage, 'transcript' | 'activeTurn'>, first: StoredRows['earlier']): void {
  const [rest] = useState({ read: first, toastId: `earlier-${crypto.randomUUID()}` });

  useEffect(() => {
    let live = true;
    function putInFront(earlier: readonly ChatMessage[], rows: readonly ChatMessage[]) {
      // The store may have been read meanwhile, after a lost connection; or the conversation was cleared.
      const added = new Map(rows.length > 0 ? earlier.map((row) => [row.id, row]) : []);
      for (const row of rows) added.delete(row.id);
      if (page.activeTurn.current) page.activeTurn.current.startIndex += added.size;
      return added.size > 0 ? [...added.values(), ...rows] : rows;
    }
    async function readOn() {
      try {
        while (live && rest.read) {
          await new Promise((resolve) => setTimeout(resolve)); // What is there is drawn first.
          const { rows: earlier, earlier: next } = await rest.read();
          if (!live) return;
          rest.read = next;
          page.transcript.update((rows) => putInFront(earlier, rows));
        }
      } catch {
        // The main process has logged the cause.
        const action = { label: t('common.retry'), run: readOn };
        if (live) toast(t('reading.earlierFailed'), { id: rest.toastId, tone: 'bad', durationMs: null, action });
      }
    }
    void readOn();
    return () => {
      live = false;
      dismissToast(rest.toastId);
    };
  }, [page, rest]);
}
