import { createContext, useContext } from 'react';
import type { ImportQuestion } from '../../../shared/engine/backup.ts';
import { createPaneStore } from '../pane-store.ts';

export interface AskedImport {
  file: string;
  about: ImportQuestion;
  answer(isAgreed: boolean): void;
}

interface ImportState {
  isRunning: boolean;
  question?: AskedImport;
}

export type Importing = ReturnType<typeof createImporting>;

/** The one import of the window. It outlives the settings, which may close while the archive is read. */
export function createImporting() {
  const { change, ...store } = createPaneStore<ImportState>({ isRunning: false });
  return {
    ...store,
    /** Does nothing while another one is at work. */
    async run(work: () => Promise<void>): Promise<void> {
      if (store.get().isRunning) return;
      change({ isRunning: true });
      await work().finally(() => change({ isRunning: false }));
    },
    /** Shows the question over whatever is open, and waits for its answer. */
    async ask(archive: string, about: ImportQuestion): Promise<boolean> {
      const { promise, resolve } = Promise.withResolvers<boolean>();
      change({ question: { file: archive.split(/[\\/]/).at(-1) ?? '', about, answer: resolve } });
      return promise.finally(() => change({ question: undefined }));
    },
  };
}

export const ImportingContext = createContext<Importing | null>(null);

export function useImporting(): Importing {
  const importing = useContext(ImportingContext);
  if (!importing) throw new Error('useImporting must be used within a SettingsModalProvider');
  return importing;
}
