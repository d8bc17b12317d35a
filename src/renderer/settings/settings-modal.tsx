/*
 * Draws the settings dialog: a list of sections on the left, the chosen pane on the right. The
 * requested name is resolved to a section on every render, and that one value picks the pane, the
 * heading and the marked row. A click on a row goes out through onChoose and takes effect once the
 * caller passes a new request. The stores from useSettingsData live above the keyed pane element,
 * so a change of section mounts a new pane but keeps what the stores hold. A pane can register an
 * interceptor through the guard context, which is asked before the dialog closes.
 */
import { useMemo, useRef, useState } from 'react';
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import { useI18n } from '../i18n/index.ts';
import { AppModal, AppModalTitle, Boundary, Icon, IconButton } from '../ui/index.ts';
import { AboutPane } from './about/pane.tsx';
import type { AccountSections } from './account-sections.ts';
import { BoxPane } from './box/pane.tsx';
import { BoxUnreadDot, useBoxUnread } from './box/unread.tsx';
import { type CloseInterceptor, SettingsCloseGuardContext } from './close-guard.ts';
import { ConnectionPane } from './connection/pane.tsx';
import { DataPane } from './data/pane.tsx';
import { useArtifactDistribution } from './distribution.ts';
import { LogsPane } from './logs/pane.tsx';
import { NAV_GROUP_ORDER, needsCloud, resolveSection, SETTINGS_NAV, type SettingsSection } from './navigation.ts';
import { HeadingPlaceContext } from './pane-heading.tsx';
import { AppearancePane } from './panes/appearance.tsx';
import { CommunityPane } from './panes/community.tsx';
import { LanguagePane } from './panes/language.tsx';
import { PrivacyPane } from './panes/privacy.tsx';
import { SettingsDataContext, useSettingsData } from './settings-data.ts';
import './settings.css';

/**
 * The satisfies clause makes the compiler demand a pane for each section that the account does not
 * supply itself, so a new section can't be forgotten here.
 */
const panes = {
  appearance: AppearancePane,
  language: LanguagePane,
  privacy: PrivacyPane,
  connection: ConnectionPane,
  box: BoxPane,
  data: DataPane,
  about: AboutPane,
  community: CommunityPane,
  logs: LogsPane,
} satisfies Record<Exclude<SettingsSection, keyof AccountSections['panes']>, unknown>;

/** An entry without anything behind it isn't shown. */
const isEmpty = (section: SettingsSection) =>
  section === 'community' && !Object.values(BUILD_SETTINGS.community).some(Boolean);

export interface SettingsModalProps {
  open: boolean;
  account: AccountSections;
  /** The default one when absent. */
  profile?: string;
  /** As the caller named it. */
  requested?: string;
  openSeq: number;
  /** Counts as a new request, also for the section that is shown: it leads to that one's first page. */
  onChoose(section: SettingsSection): void;
  onClose(): void;
  onExited(): void;
}

export default function SettingsModal({
  open,
  account,
  profile,
  requested,
  openSeq,
  onChoose,
  onClose,
  onExited,
}: SettingsModalProps) {
  const { t } = useI18n();
  const online = useArtifactDistribution() === 'online';
  const cloudOffered = account.useOffered(online);
  const chosen = resolveSection(requested);
  // Worked out anew on each render: a section that needs the cloud shows appearance while the
  // distribution is anything but online, and comes up by itself once it is, as the request is
  // unchanged.
  const section = online || !needsCloud(chosen) ? chosen : 'appearance';
  // State and not a ref: the element exists only after the first commit, and setting it renders
  // the panes again with a place for their heading.
  const [headingPlace, setHeadingPlace] = useState<HTMLElement | null>(null);
  const interceptor = useRef<CloseInterceptor>(undefined);
  // One guard object for the life of the dialog. A pane's effect that depends on setInterceptor
  // therefore doesn't run again with each render here.
  const guard = useMemo(
    () => ({
      setInterceptor(next?: CloseInterceptor) {
        interceptor.current = next;
      },
    }),
    [],
  );

  // Without a section while closed, no pane counts as shown, so the outcome of work that ends
  // later is told in a toast.
  const data = useSettingsData({ profile, section: open ? section : undefined, requested, openSeq, close: onClose });
  const distribution = useArtifactDistribution();
  const hasUnread = useBoxUnread(data.profile, open && distribution !== 'unknown');
  // The interceptor gets onClose to call when it is ready, and answers true to hold the dialog
  // open. With none registered, or with a falsy answer, it closes at once.
  const requestClose = () => {
    if (!interceptor.current?.(onClose)) onClose();
  };
  // The account's panes are spread last, so they would win over one of the same name above.
  const Pane = { ...panes, ...account.panes }[section];
  const shown = SETTINGS_NAV.find(({ id }) => id === section);

  return (
    <AppModal open={open} onOpenChange={requestClose} onExitComplete={onExited} className="settings">
      <nav className="nav" aria-label={t('settings.title')}>
        <AppModalTitle>{t('settings.title')}</AppModalTitle>
        {NAV_GROUP_ORDER.map((group) => {
          const entries = SETTINGS_NAV.filter(
            (entry) =>
              (entry.group as string) === group.id && (cloudOffered || !needsCloud(entry.id)) && !isEmpty(entry.id),
          );
          // A group whose entries are all filtered out loses its label too.
          return (
            entries.length > 0 && (
              <div key={group.id}>
                <div className="label">{t(group.labelKey)}</div>
                {entries.map(({ id, icon, labelKey }) => (
                  <button
                    key={id}
                    type="button"
                    className="row"
                    aria-current={id === section || undefined}
                    onClick={() => onChoose(id)}
                  >
                    <Icon name={icon} />
                    <span className="fill">{t(labelKey)}</span>
                    {id === 'box' && hasUnread && <BoxUnreadDot />}
                  </button>
                ))}
              </div>
            )
          );
        })}
      </nav>
      <header>
        <div className="pane-heading fill" ref={setHeadingPlace} />
        <h3 className="fill">{shown && t(shown.labelKey)}</h3>
        <IconButton icon="close" label={t('common.cancel')} hint={t('common.close')} onClick={requestClose} />
      </header>
      <div className="pane" key={section}>
        <SettingsCloseGuardContext value={guard}>
          <SettingsDataContext value={data}>
            <Boundary key={data.profile}>
              <HeadingPlaceContext value={headingPlace}>
                <Pane />
              </HeadingPlaceContext>
            </Boundary>
          </SettingsDataContext>
        </SettingsCloseGuardContext>
      </div>
    </AppModal>
  );
}
