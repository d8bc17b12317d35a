import type { Values } from '../../../shared/i18n/index.ts';

type DesktopUpdateState = keyof typeof DESKTOP_UPDATE_STATES;

export interface DesktopUpdate {
  state: DesktopUpdateState;
  version?: string;
  percent?: number;
  error?: string;
  /** An installer to fetch by hand, after a check that failed. */
  manualDownloadUrl?: string;
}

interface StateLook {
  /** The text of the button in the settings, and what it does; it waits without an action. */
  button: string;
  action?: 'check' | 'act';
  badge?: { text: string; tone: 'ok' | 'accent' };
  note?: string;
  /** The text of the sidebar's row; there is none where the user has nothing to do or wait for. */
  sidebar?: string;
}

const CHECK = { button: 'settings.checkForUpdates', action: 'check' } as const;
const RETRY = { button: 'settings.retry', action: 'check' } as const;

/** What each state of the application's own update shows. All texts are keys of the catalog. */
const DESKTOP_UPDATE_STATES = {
  none: CHECK,
  checking: { button: 'settings.checkingUpdates' },
  available: {
    button: 'common.updateAvailable',
    action: 'act',
    badge: { text: 'settings.statusUpdateAvailable', tone: 'accent' },
    sidebar: 'common.updateAvailable',
  },
  downloading: { button: 'common.downloading', sidebar: 'common.downloading' },
  ready: {
    button: 'common.restartToUpdate',
    action: 'act',
    badge: { text: 'settings.statusUpdateReady', tone: 'accent' },
    sidebar: 'common.restartToUpdate',
  },
  installing: { button: 'desktop.update.installing' },
  uptodate: { ...CHECK, badge: { text: 'settings.statusUpToDate', tone: 'ok' }, note: 'settings.onLatestVersion' },
  unavailable: { ...CHECK, note: 'settingsPanes.noUpdater' },
  error: { ...RETRY, sidebar: 'common.updateFailed' },
  'check-failed': { ...RETRY, note: 'settings.desktopUpdateCheckFailed' },
} as const satisfies Record<string, StateLook>;

/** The state's look, and the values for its texts. */
export function lookOf({ state, version = '', percent = 0 }: DesktopUpdate): StateLook & { values: Values } {
  const unnamed = state === 'available' &&
    !version && { button: 'settings.downloadUpdate', sidebar: 'settings.downloadUpdate' };
  return { ...DESKTOP_UPDATE_STATES[state], ...unnamed, values: { version, percent } };
}
