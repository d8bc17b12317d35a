/*
 * Draws the list items for three kinds of skill: those a box shares, those installed, and those
 * the marketplace offers. Each exported component works out its own badges, button and menu and
 * hands them to one private layout, which leaves out what it isn't given. Install and update share
 * a button that compares its name with the running action, so one row shows progress while the
 * others wait. No state is kept here: the running action and the callbacks come from the caller.
 */
import type { ReactNode } from 'react';
import type { PlazaCatalogItem } from '../../../shared/skills/records.ts';
import { useI18n } from '../../i18n/index.ts';
import { Badge, Button, IconButton, Menu, MenuDivider, MenuItem, MenuLabel } from '../../ui/index.ts';
import { type InstalledRow, type ManagedRow, skillSource, sourceKeys, titleOf } from './lists.ts';
import type { Action } from './use-actions.ts';

interface RowProps {
  skill: { name: string; displayName?: string; description?: string; version: string };
  hint?: string;
  badges?: ReactNode;
  /**
   * Any falsy node draws nothing, so callers may pass the result of an `&&` as it is.
   */
  button?: ReactNode;
  menu?: ReactNode;
}

function Row({ skill, hint, badges, button, menu }: RowProps) {
  const { t } = useI18n();
  // With a hint, version 1.2 reads "v1.2 · " and then the record text; without one it is just
  // "v1.2". The menu button's label goes through the same function, so a screen reader hears the
  // distinction that the version column shows.
  const hinted = (text: string) => (hint ? `${text} · ${t('skills.managedRecord', { id: hint })}` : text);
  return (
    <li className="row still">
      <span className="fill">
        <bdi>{titleOf(skill)}</bdi>
        {badges}
        {skill.description && (
          <span className="note soft cut" dir="auto" data-tip={skill.description}>
            {skill.description}
          </span>
        )}
      </span>
      <span className="note faint num version">{hinted(`v${skill.version}`)}</span>
      <span className="ends">
        {button}
        {menu && (
          <Menu trigger={<IconButton icon="more" label={t('skills.more', { name: hinted(skill.name) })} />}>
            {menu}
          </Menu>
        )}
      </span>
    </li>
  );
}

interface ActionButtonProps {
  label: string;
  /**
   * Must equal the `name` of the action that the click starts, since the comparison with
   * `busy.name` decides which button shows progress. Installed rows use the skill's name for this,
   * curated rows the title.
   */
  name: string;
  busy?: Action;
  onClick(): void;
}

/** The one whose action runs keeps the focus; all others wait. */
function ActionButton({ label, name, busy, onClick }: ActionButtonProps) {
  const { t } = useI18n();
  // Removing a skill that also has an update matches by name, but must not read as installing, so
  // its button merely waits. An import has no name while it runs, so it matches no button and all
  // of them are disabled.
  const isOwn = busy?.name === name && busy.verb !== 'removed';
  return (
    <Button size="small" busy={isOwn} disabled={busy && !isOwn} onClick={onClick}>
      {isOwn ? t('skills.installing') : label}
    </Button>
  );
}

export function ManagedSkillRow({ row, onCopy }: { row: ManagedRow; onCopy?(): void }) {
  const { t } = useI18n();
  // Without `onCopy` this stays undefined, and the row then has no menu button at all.
  const copy = onCopy && (
    <MenuItem icon="copy" onSelect={onCopy}>
      {t('skills.copyManaged')}
    </MenuItem>
  );
  return <Row skill={row} hint={row.hint} badges={<Badge>{t('skills.sourceManagedReadonly')}</Badge>} menu={copy} />;
}

interface InstalledSkillRowProps {
  row: InstalledRow;
  busy?: Action;
  onUpdate(update: PlazaCatalogItem): void;
  onDescribe(): void;
  onRemove(): void;
}

export function InstalledSkillRow({ row, busy, onUpdate, onDescribe, onRemove }: InstalledSkillRowProps) {
  const { t } = useI18n();
  const { skill, hint, update, isSingle, removable } = row;
  const { bundleName } = skill;
  const source = skillSource(skill);
  // A known source takes precedence over the bundle's name. With neither, the value is falsy and
  // no origin badge is drawn.
  const origin = source ? t(sourceKeys[source]) : bundleName && t('skills.sourceBundle', { name: bundleName });
  const badges = (
    <>
      {origin && <Badge>{origin}</Badge>}
      {skill.hasPlugins && <Badge>{t('skills.hasPlugins')}</Badge>}
      {update && <Badge tone="accent">{t('skills.updateAvailable', { version: update.version })}</Badge>}
    </>
  );
  // A bundle name alone doesn't bring the hint: `isSingle` suppresses it. The divider is drawn if
  // either the hint or the uninstall item follows, so the menu can't end in a bare line.
  const inBundle = bundleName && !isSingle;
  const menu = (
    <>
      <MenuItem icon="file" onSelect={onDescribe}>
        {t('skills.viewDescription')}
      </MenuItem>
      <MenuItem icon="folder" onSelect={() => void window.ostrelAPI.showFileInFolder(skill.path)}>
        {t('skills.showInFolder')}
      </MenuItem>
      {(inBundle || removable) && <MenuDivider />}
      {inBundle && (
        <MenuLabel>
          <p className="skill-menu-hint">{t('skills.bundleMemberHint', { name: bundleName })}</p>
        </MenuLabel>
      )}
      {removable && (
        <MenuItem icon="trash" danger disabled={busy !== undefined} onSelect={onRemove}>
          {t('skills.uninstall')}
        </MenuItem>
      )}
    </>
  );
  const button = update && (
    <ActionButton label={t('skills.update')} name={skill.name} busy={busy} onClick={() => onUpdate(update)} />
  );
  return <Row skill={skill} hint={hint} badges={badges} button={button} menu={menu} />;
}

interface CuratedRowProps {
  item: PlazaCatalogItem;
  /** Until the installed skills are known, nobody can say where it would go. */
  place: 'awaited' | 'unknown' | 'known';
  busy?: Action;
  onInstall(): void;
}

export function CuratedRow({ item, place, busy, onInstall }: CuratedRowProps) {
  const { t } = useI18n();
  // A blocked item gets the text instead of a button even when the place is known. While the place
  // is awaited, neither is drawn, so the text doesn't flash up during loading.
  const button =
    item.installBlocked || place === 'unknown' ? (
      <span className="note soft">{t('skills.plazaTargetUnknown')}</span>
    ) : (
      <ActionButton label={t('skills.install')} name={titleOf(item)} busy={busy} onClick={onInstall} />
    );
  return <Row skill={item} button={place !== 'awaited' && button} />;
}
