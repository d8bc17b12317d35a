/*
 * Reads the last lines of a chosen log file and keeps them for the pane. Reads may overlap when
 * the user switches quickly, so only the newest one may write its result.
 */
import type { LogTail } from '../../../bridge/channels/install.ts';
import { getLocale, t } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { failed, type Outcome } from '../outcome.tsx';
import { createPaneStore } from '../pane-store.ts';

/** Quorvel's, wherever the engine runs. */
export const OWN_LOG = 'desktop.log';

export const LOG_FILES = [
  { file: 'gateway.log', label: 'gateway', icon: 'plug' },
  { file: 'agent.log', label: 'agent', icon: 'chat' },
  { file: 'errors.log', label: 'errors', icon: 'failed' },
  { file: OWN_LOG, label: 'desktop', icon: 'laptop' },
] as const;

const LINES = 300;

interface LogsState {
  file: string;
  /** The last one that could be read. */
  tail?: LogTail;
  /**
   * Can stand beside an older tail: a failed read sets this and leaves the tail alone, while a
   * successful one clears it.
   */
  failure?: Outcome;
}

export function createLogsStore() {
  const { change, ...store } = createPaneStore<LogsState>({ file: LOG_FILES[0].file });
  const reads = createLatest();

  async function loadLogs(file = store.get().file): Promise<void> {
    const isNewest = reads.begin();
    // The choice changes before the answer is there, so the selection follows the click at once.
    change({ file });
    const read = await window.ostrelAPI.readLogs(file, LINES).then(
      (tail) => ({ tail, failure: undefined }),
      (failure) => ({ failure: failed(t('settingsPanes.logNotRead', getLocale(), { file }), failure) }),
    );
    if (isNewest()) change(read);
  }

  return { ...store, loadLogs };
}
