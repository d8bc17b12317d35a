/*
 * Draws the menu of one conversation and turns each choice into a call on the management
 * controller; it keeps no state of its own. What can be chosen follows from the owner and the
 * target by way of availability, whose reason, if there is one, stands below the entries. Pinning
 * isn't bound to that answer. The submenu of projects takes its folders from the controller's
 * view.
 */
import { useEffect } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Icon, MenuAt, MenuDivider, MenuItem, MenuLabel, SubMenu } from '../../ui/index.ts';
import { availability } from './availability.ts';
import type { SessionManagementController } from './controller.ts';
import type { MenuTarget } from './types.ts';

interface SessionMenuProps {
  management: SessionManagementController;
  target: MenuTarget;
}

export function SessionMenu({ management, target }: SessionMenuProps) {
  const { t } = useI18n();
  const { closeMenu } = management;
  // Follows the pins themselves, so the entry turns from pin to unpin when the set changes,
  // without a new target.
  const pinned = useStore(management.pins).has(target.id);
  const { can, reason } = availability(management.owner, target);

  // Scroll events don't bubble, so the listener has to sit on the list itself. Removal needs the
  // same list and the same function that were added, hence both are dependencies.
  useEffect(() => {
    window.addEventListener('blur', closeMenu);
    target.list?.addEventListener('scroll', closeMenu);
    return () => {
      window.removeEventListener('blur', closeMenu);
      target.list?.removeEventListener('scroll', closeMenu);
    };
  }, [target.list, closeMenu]);

  return (
    <MenuAt place={target.place} label={t('navigation.management')} onClose={closeMenu}>
      <MenuItem icon="pin" onSelect={() => management.togglePin(target)}>
        {t(pinned ? 'navigation.sessionMenu.unpin' : 'navigation.sessionMenu.pin')}
      </MenuItem>
      <MenuItem icon="edit" disabled={!can.change} onSelect={() => management.beginRename(target)}>
        {t('navigation.sessionMenu.rename')}
      </MenuItem>
      {can.move ? (
        <SubMenu icon="folder" label={t('navigation.sessionMenu.moveToProject')}>
          <Projects management={management} target={target} />
        </SubMenu>
      ) : (
        <MenuItem icon="folder" disabled>
          {t('navigation.sessionMenu.moveToProject')}
        </MenuItem>
      )}
      <MenuItem icon="download" disabled={!can.export} onSelect={() => management.exportRecord(target)}>
        {t('navigation.sessionMenu.exportSession')}
      </MenuItem>
      {reason && <p className="menu-reason note faint">{t(reason)}</p>}
      <MenuDivider />
      <MenuItem icon="trash" danger disabled={!can.change} onSelect={() => management.askToDelete(target)}>
        {t('navigation.sessionMenu.delete')}
      </MenuItem>
    </MenuAt>
  );
}

/**
 * The folder that the conversation is already in carries the check, and choosing it asks nothing
 * of the controller. With projects /a and /b and the context folder "/a ", trimmed to /a, only /b
 * leads to a move.
 */
function Projects({ management, target }: SessionMenuProps) {
  const { t } = useI18n();
  const projects = useStore(management, (view) => view.projects);
  // Null, absent and blank all end up falsy, which leaves out the entry for removal. Removal
  // itself is a move to null.
  const folder = target.contextFolder?.trim();
  return (
    <>
      {projects.size === 0 && <MenuLabel>{t('navigation.sessionMenu.noProjects')}</MenuLabel>}
      {[...projects].map(([path, name]) => (
        <MenuItem
          key={path}
          icon="folder"
          title={path}
          onSelect={() => path === folder || management.moveToProject(target, path)}
        >
          <bdi className="fill cut">{name}</bdi>
          {path === folder && <Icon name="check" />}
        </MenuItem>
      ))}
      <MenuDivider />
      <MenuItem icon="plus" onSelect={() => management.moveToNewFolder(target)}>
        {t('navigation.sessionMenu.newProjectFolder')}
      </MenuItem>
      {folder && (
        <MenuItem icon="minus" onSelect={() => management.moveToProject(target, null)}>
          {t('navigation.sessionMenu.removeFromProject')}
        </MenuItem>
      )}
    </>
  );
}
