/*
 * Draws the profiles as table rows: who each one is, its model, whether its gateway runs, and the
 * buttons that act on it. It keeps no state: the active and the starting profile come in as props,
 * and a press goes back through a callback with the row's own profile. The row itself is also a
 * control, since a click or Enter on it switches the profile. The buttons inside it must therefore
 * keep their events from counting for the row as well.
 */
import type { MouseEvent } from 'react';
import { getProfileId, type ProfileSummary } from '../../shared/engine/profiles.ts';
import { useI18n } from '../i18n/index.ts';
import { providerLabelKey } from '../providers/index.ts';
import { Badge, Button, type Column, IconButton, ProfileAvatar, Spinner, Table } from '../ui/index.ts';

interface ProfileTableProps {
  profiles: readonly ProfileSummary[];
  activeProfile: string;
  /**
   * Compared with the row ids, so it holds an id and not a name; absent while no gateway is
   * awaited.
   */
  starting?: string;
  onSwitch(profile: ProfileSummary): void;
  onChat(profile: ProfileSummary): void;
  onEdit(profile: ProfileSummary): void;
}

/**
 * Keeps what follows the last slash: 'vendor/small' gives 'small', and a name without a slash
 * stays whole. Both callers check first that there is a model.
 */
const shortModel = ({ model }: ProfileSummary) => model?.split('/').at(-1);

export function ProfileTable({ profiles, activeProfile, starting, onSwitch, onChat, onEdit }: ProfileTableProps) {
  const { t } = useI18n();

  // Each `bdi` isolates its text, so that a name written right to left can't reorder the dots and
  // counts beside it.
  const who = (profile: ProfileSummary) => (
    <span className="who">
      <ProfileAvatar name={profile.name} color={profile.color} avatar={profile.avatar} size={36} />
      <span className="fill">
        <span className="ends">
          <strong className="cut" data-tip={profile.name}>
            <bdi>{profile.name}</bdi>
          </strong>
          {profile.isDefault && <Badge>{t('agents.defaultTag')}</Badge>}
          {profile.id === activeProfile && <Badge tone="accent">{t('agents.active')}</Badge>}
        </span>
        <span className="note soft cut">
          <bdi>{t(providerLabelKey(profile.provider || 'auto'))}</bdi> ·{' '}
          {t('agents.skillsCount', { count: profile.skillCount })}
          {profile.model && (
            <span className="if-narrow">
              {' · '}
              <bdi>{shortModel(profile)}</bdi>
            </span>
          )}
        </span>
      </span>
    </span>
  );

  const model = (profile: ProfileSummary) =>
    profile.model ? (
      <span className="code cut model">{shortModel(profile)}</span>
    ) : (
      <span className="faint">{t('agents.noModel')}</span>
    );

  function status({ id, gatewayRunning }: ProfileSummary) {
    // The row's own report wins over the mark: once the gateway runs, the spinner goes even while
    // `starting` still names this profile.
    if (id === starting && !gatewayRunning) {
      return (
        <span className="ends" role="status">
          <Spinner />
          {t('agents.starting')}
        </span>
      );
    }
    return (
      <span
        className={gatewayRunning ? 'soft' : 'faint'}
        data-tip={t(gatewayRunning ? 'agents.gatewayRunning' : 'agents.gatewayOff')}
      >
        {t(gatewayRunning ? 'agents.running' : 'agents.off')}
      </span>
    );
  }

  function actions(profile: ProfileSummary) {
    // Without the stop, a click would bubble to the row's `onClick`: pressing the chat button
    // would call `onChat` and then `onSwitch` too.
    const press = (act: (profile: ProfileSummary) => void) => (event: MouseEvent) => {
      event.stopPropagation();
      act(profile);
    };
    return (
      <>
        <IconButton icon="edit" className="on-hover" label={t('agents.editAppearance')} onClick={press(onEdit)} />
        <Button size="small" kind="quiet" className="on-hover if-wide" onClick={press(onSwitch)}>
          {t('agents.switchProfile')}
        </Button>
        <Button size="small" onClick={press(onChat)}>
          {t('agents.chat')}
        </Button>
      </>
    );
  }

  // Built anew at each render, so that the headings follow the language and `status` sees the
  // present `starting`.
  const columns: Column<ProfileSummary>[] = [
    { head: t('agents.colProfile'), kind: 'fill', cell: who },
    { head: t('agents.colModel'), ifWide: true, cell: model },
    { head: t('agents.colStatus'), cell: status },
    { head: t('agents.colActions'), kind: 'actions', cell: actions },
  ];
  return (
    <Table
      label={t('agents.title')}
      columns={columns}
      rows={profiles}
      rowKey={getProfileId}
      rowProps={(profile) => ({
        tabIndex: 0,
        'aria-selected': profile.id === activeProfile,
        onClick: () => onSwitch(profile),
        // Key events bubble up from the buttons, and `press` stops only clicks. Comparing the two
        // targets lets Enter switch only when the row itself has the focus, not when it presses a
        // button inside.
        onKeyDown: (event) => event.key === 'Enter' && event.target === event.currentTarget && onSwitch(profile),
      })}
    />
  );
}
