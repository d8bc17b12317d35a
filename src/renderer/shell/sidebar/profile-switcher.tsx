/*
 * Draws the button at the foot of the sidebar and the menu it opens: the active profile, the other
 * profiles, then the actions handed in by the parent. It keeps only the menu's open state;
 * profiles, the active id and all effects come through the props. Opening asks the parent to
 * reload the profiles, choosing another one waits for onSwitch and shows a refusal as a toast, and
 * choosing the active one opens its editor.
 */
import type { ReactNode } from 'react';
import { useState } from 'react';
import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import { joined, useI18n } from '../../i18n/index.ts';
import { Icon, type IconName, Menu, MenuDivider, MenuItem, MenuLabel, ProfileAvatar, toast } from '../../ui/index.ts';

interface ProfileSwitcherProps {
  activeProfile: string;
  profiles: readonly ProfileSummary[];
  /**
   * Called each time the menu opens, so the profiles on show may be replaced while it is open.
   */
  reload(): void;
  /** Answers why the engine refused it. */
  onSwitch(profile: string): Promise<string | undefined>;
  /** Opens the profile's editor. */
  onEdit(profile: string): void;
  /**
   * Leaves only icons in the button; the name then moves to the tooltip and to hidden text.
   */
  compact: boolean;
  /** One of the menu's pages is in front. */
  current?: boolean;
  /** What else the menu leads to. */
  managementActions: readonly {
    /**
     * Also serves as the React key of the menu item, so no two actions may share a label.
     */
    label: string;
    icon: IconName;
    /**
     * Shown beside the action, and the first one found also appears on the closed button.
     */
    mark?: ReactNode;
    current?: boolean;
    onSelect(): void;
  }[];
  /** Only the online edition has accounts. */
  onAccount?(): void;
}

/** What the active profile is called at the foot of the sidebar. */
export function managementLabel(
  profiles: readonly ProfileSummary[],
  active: string,
  t: (key: string) => string,
): string {
  // The optional chain stops as a whole when no profile matches, so trim is never reached and name
  // is undefined.
  const name = profiles.find(({ id }) => id === active)?.name.trim();
  // A default profile that still bears the plain name 'default' gets a translated label instead.
  // One renamed to "Ada" is shown as "Ada", and so is a profile of another id that happens to be
  // named 'default'.
  if (name && !(active === 'default' && name === 'default')) return name;
  // Reached with an empty name or an unknown id; only the default profile can still be told apart
  // by its tag.
  if (active !== 'default') return t('agents.sectionProfile');
  return joined(t('agents.defaultTag'), t('agents.sectionProfile'));
}

/** The menu at the foot of the sidebar: the profiles, and the pages and settings that are seldom needed. */
export function ProfileSwitcher(props: ProfileSwitcherProps) {
  const { activeProfile, profiles, reload, onSwitch, onEdit, compact, current, managementActions, onAccount } = props;
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const label = managementLabel(profiles, activeProfile, t);
  // Undefined while the active id isn't in the list. The menu then leaves out the large entry, and
  // others holds the whole list.
  const active = profiles.find(({ id }) => id === activeProfile);
  const others = profiles.filter(({ id }) => id !== activeProfile);

  async function choose(profile: string) {
    // An undefined answer means the switch went through and nothing more is to be done here; the
    // new activeProfile arrives as a prop.
    const refusal = await onSwitch(profile);
    if (refusal) toast(refusal, { id: 'profile-refused', tone: 'bad' });
  }

  // Full name for the compact button, which has no visible words: label "Research" gives
  // "Management: Research" in English.
  const name = `${t('navigation.management')}: ${label}`;
  const trigger = (
    <button
      type="button"
      className="row"
      data-tip={compact ? name : undefined}
      aria-current={current ? 'page' : undefined}
    >
      <Icon name="gear" />
      {compact ? (
        <span className="hide">{name}</span>
      ) : (
        <>
          <span className="fill">
            {t('navigation.management')}
            <span className="note faint cut" dir="auto">
              {label}
            </span>
          </span>
          <Icon name="down" />
        </>
      )}
      {managementActions.find((action) => action.mark)?.mark}
    </button>
  );
  return (
    <Menu
      trigger={trigger}
      side="top"
      className="profiles"
      open={open}
      onOpenChange={(next) => {
        // The menu is controlled, so each change it asks for must be stored here or it would
        // neither open nor close.
        setOpen(next);
        // Only opening reloads; closing leaves the list as it is.
        if (next) reload();
      }}
    >
      <MenuLabel>{t('navigation.workEnvironment')}</MenuLabel>
      {active && (
        <MenuItem onSelect={() => onEdit(active.id)}>
          <ProfileLine profile={active} large />
        </MenuItem>
      )}
      {others.length > 0 && <MenuDivider />}
      {others.map((profile) => (
        <MenuItem key={profile.id} onSelect={() => void choose(profile.id)}>
          <ProfileLine profile={profile} />
        </MenuItem>
      ))}
      <MenuDivider />
      {managementActions.map((action) => (
        <MenuItem key={action.label} icon={action.icon} current={action.current} onSelect={action.onSelect}>
          {action.label}
          {action.mark}
        </MenuItem>
      ))}
      {onAccount && (
        <>
          <MenuDivider />
          <MenuItem icon="user" onSelect={onAccount}>
            {t('navigation.account')}
          </MenuItem>
        </>
      )}
    </Menu>
  );
}

/**
 * One profile as two lines of text beside its portrait. The large form is used for the active
 * profile alone: it adds the check mark and a tooltip saying that a click edits it.
 */
function ProfileLine({ profile, large }: { profile: ProfileSummary; large?: boolean }) {
  const { t } = useI18n();
  const { name, color, avatar, isDefault, model, skillCount, gatewayRunning } = profile;
  return (
    <div className="profile" data-tip={large ? t('agents.editAppearanceFor', { name }) : undefined}>
      <span className="portrait">
        <ProfileAvatar name={name} color={color} avatar={avatar} size={large ? 32 : 20} />
      </span>
      <div className="fill">
        <div className="name">
          <span className="cut" dir="auto">
            {name}
          </span>
          {isDefault && <span className="badge">{t('agents.defaultTag')}</span>}
          {gatewayRunning && <span className="dot" role="img" aria-label={t('agents.gatewayRunning')} />}
        </div>
        <div className="note soft cut" dir="auto">
          {model || t('agents.noModel')} · {t('agents.skillsCount', { count: skillCount })}
        </div>
      </div>
      {large && <Icon name="check" className="accent" />}
    </div>
  );
}
