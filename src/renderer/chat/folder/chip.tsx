/*
 * Shows the chat's folder on a button that opens a menu of recent folders, with two more buttons,
 * for clearing the folder and toggling the worktree, while a folder is set. The folder and the
 * worktree's visibility come in as props, and each choice goes out through a callback, so the
 * display changes when the parent passes new props. Kept here are whether the menu is open and the
 * last list fetched; opening the menu fetches that list again.
 */
import { useEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button, Icon, IconButton, Menu, MenuDivider, MenuItem, MenuLabel } from '../../ui/index.ts';
import { folderLabel } from './paths.ts';
import './folder.css';

const MOST_RECENT = 20;

interface ContextFolderChipProps {
  profile: string;
  /**
   * Null means that the chat has no folder; the clear and worktree buttons are then not rendered.
   */
  contextFolder: string | null;
  worktreeVisible: boolean;
  onPickFolder(): void;
  onClearFolder(): void;
  onToggleWorktree(): void;
  onSelectRecentFolder(path: string): void;
}

/** The chat's folder in the composer's toolbar. It only reports what the user wants. */
export function ContextFolderChip(props: ContextFolderChipProps) {
  const { contextFolder: folder, worktreeVisible, profile } = props;
  const { t } = useI18n();
  const chip = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [recentFolders, setRecentFolders] = useState<readonly string[]>([]);

  // Runs at each opening, and again when the profile changes while the menu is open. The cleanup
  // turns `current` off, so an answer that arrives after closing, or for the earlier profile, is
  // dropped.
  useEffect(() => {
    if (!isOpen) return;
    let current = true;
    window.ostrelAPI.listRecentSessionContextFolders(MOST_RECENT, profile).then(
      (folders) => current && Array.isArray(folders) && setRecentFolders(folders),
      () => {}, // The list of the last opening stays.
    );
    return () => {
      current = false;
    };
  }, [isOpen, profile]);

  const trigger = (
    <Button
      ref={chip}
      kind="quiet"
      size="small"
      icon="folder"
      className="folder-chip"
      data-tip={folder === null ? t('chat.setContextFolder') : t('chat.contextFolderActive', { path: folder })}
    >
      {folder === null ? t('chat.contextFolderChip') : <bdi className="cut">{folderLabel(folder)}</bdi>}
    </Button>
  );
  return (
    <>
      <Menu trigger={trigger} side="top" open={isOpen} onOpenChange={setOpen} className="recent-folders">
        <MenuLabel>{t('panels.recentFolders')}</MenuLabel>
        {recentFolders.length === 0 && <MenuItem disabled>{t('panels.noRecentFolders')}</MenuItem>}
        {recentFolders.map((path) => (
          <MenuItem key={path} icon="folder" onSelect={() => props.onSelectRecentFolder(path)}>
            <span className="fill cut" data-tip={path}>
              <bdi>{folderLabel(path)}</bdi>
            </span>
            {path === folder && <Icon name="check" />}
          </MenuItem>
        ))}
        <MenuDivider />
        <MenuItem icon="plus" onSelect={props.onPickFolder}>
          {t('panels.chooseFolder')}
        </MenuItem>
      </Menu>
      {folder !== null && (
        <>
          <IconButton
            icon="close"
            label={t('chat.removeContextFolder')}
            onClick={() => {
              // Focus has to move while the button still exists; once the parent passes a null
              // folder it is unmounted, and keyboard users would lose their place.
              chip.current?.focus(); // The pressed button goes.
              props.onClearFolder();
            }}
          />
          <IconButton
            icon="panel"
            label={t(worktreeVisible ? 'chat.hideWorktree' : 'chat.showWorktree')}
            aria-pressed={worktreeVisible}
            onClick={props.onToggleWorktree}
          />
        </>
      )}
    </>
  );
}
