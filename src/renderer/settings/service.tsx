/*
 * Provides the service that opens and closes the settings, and holds the dialog together with the
 * stores that must outlive it. One `request` drives everything: null means no dialog, `visible:
 * false` one that is closing. Opening or choosing a section replaces the request and raises
 * `openSeq`; closing only hides it, and `onExited` finally drops it. The import question and the
 * update notice stand outside that condition, so they can appear with the settings closed.
 */
import { createContext, lazy, type ReactNode, Suspense, useContext, useEffect, useMemo, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { ConfirmDialog, ErrorBoundary } from '../ui/index.ts';
import { type AccountSections, NO_ACCOUNT } from './account-sections.ts';
import { ImportQuestion } from './data/import-question.tsx';
import { createImporting, ImportingContext } from './data/importing.ts';
import { InstallingUpdate } from './desktop-update/installing.tsx';
import { createDesktopUpdate, DesktopUpdateContext } from './desktop-update/store.ts';

/**
 * Loaded when the dialog is first drawn; until then `Suspense` shows nothing in its place.
 */
const SettingsModal = lazy(() => import('./settings-modal.tsx'));

export interface SettingsService {
  /** Shows the settings, or turns them to another section. Without a profile they work on the default one. */
  openSettings(section?: string, options?: { profile?: string; accountView?: 'recharge' }): void;
  /** Hides them without asking the pane. */
  closeSettings(): void;
}

interface OpenRequest {
  section?: string;
  profile?: string;
  /** What the account's section opens on. */
  accountView?: 'recharge';
  /** Tells a repeated request from the one before. */
  openSeq: number;
  visible: boolean;
}

const SettingsModalContext = createContext<SettingsService | null>(null);

const RequestContext = createContext<Pick<OpenRequest, 'accountView' | 'openSeq'>>({ openSeq: 0 });

/** What the latest request wants the account's section to show. */
export const useRequestedAccountView = () => useContext(RequestContext);

export function useSettingsModal(): SettingsService {
  const service = useContext(SettingsModalContext);
  if (!service) throw new Error('useSettingsModal must be used within a SettingsModalProvider');
  return service;
}

/** Holds the one settings dialog of the window. Its panes live until the closing animation has ended. */
export function SettingsModalProvider({
  account = NO_ACCOUNT,
  children,
}: {
  account?: AccountSections;
  children: ReactNode;
}) {
  const { t } = useI18n();
  const [request, setRequest] = useState<OpenRequest | null>(null);
  // The function itself is passed, so the store is made once and stays the same through later
  // renders.
  const [desktopUpdate] = useState(createDesktopUpdate);
  const [importing] = useState(createImporting);
  // What `follow` returns is handed to React as the cleanup.
  useEffect(() => desktopUpdate.follow(), [desktopUpdate]);
  const service = useMemo<SettingsService>(
    () => ({
      // Nothing but the count is taken from the request before, so a profile or account view that
      // isn't given again is gone. Opening, choosing a section and opening again count 1, 2, 3;
      // after the dialog was dropped it starts at 1.
      openSettings: (section, options) =>
        setRequest((held) => ({ section, ...options, openSeq: (held?.openSeq ?? 0) + 1, visible: true })),
      // Section and profile are kept, so the panes don't change while the dialog fades out.
      closeSettings: () => setRequest((held) => held && { ...held, visible: false }),
    }),
    [],
  );
  // A section chosen inside the dialog keeps the profile but clears the account view, which
  // belonged to the request that opened it.
  const choose = (section: string) =>
    setRequest((held) => held && { ...held, section, accountView: undefined, openSeq: held.openSeq + 1 });
  // `onExited` looks at the latest request: if the settings were opened again during the closing
  // animation, it is visible and must stay. After an error, "Close" drops the request at once, as
  // no dialog is left to report its exit.
  return (
    <SettingsModalContext value={service}>
      <DesktopUpdateContext value={desktopUpdate}>
        <ImportingContext value={importing}>
          {children}
          {request && (
            <ErrorBoundary
              fallback={(again) => (
                <ConfirmDialog
                  open
                  title={t('common.errorTitle')}
                  confirmLabel={t('common.tryAgain')}
                  cancelLabel={t('common.close')}
                  onConfirm={again}
                  onCancel={() => setRequest(null)}
                >
                  {t('common.errorMessage')}
                </ConfirmDialog>
              )}
            >
              <Suspense>
                <RequestContext value={request}>
                  <SettingsModal
                    open={request.visible}
                    account={account}
                    profile={request.profile}
                    requested={request.section}
                    openSeq={request.openSeq}
                    onChoose={choose}
                    onClose={service.closeSettings}
                    onExited={() => setRequest((held) => (held?.visible ? held : null))}
                  />
                </RequestContext>
              </Suspense>
            </ErrorBoundary>
          )}
          <ImportQuestion />
          <InstallingUpdate />
        </ImportingContext>
      </DesktopUpdateContext>
    </SettingsModalContext>
  );
}
