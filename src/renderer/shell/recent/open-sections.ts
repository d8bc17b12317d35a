import { useState } from 'react';
import { readItem, rootScopedKey, writeItem } from '../../storage.ts';

const SECTION_KEYS = {
  pinned: 'ostrel.sidebar.pinnedOpen',
  projects: 'ostrel.sidebar.projectsOpen',
  chats: 'ostrel.sidebar.chatsOpen',
};
const FOLDERS_CLOSED_KEY = rootScopedKey('ostrel.sidebar.closedProjectFolders');

export type SectionName = keyof typeof SECTION_KEYS;

export const readStoredOpen = (section: SectionName) => readItem(SECTION_KEYS[section]) !== 'false';

export function readStoredClosedFolders(): Set<string> {
  try {
    const stored: unknown = JSON.parse(readItem(FOLDERS_CLOSED_KEY) ?? '[]');
    return new Set(Array.isArray(stored) ? stored.filter((path) => typeof path === 'string' && path) : []);
  } catch {
    return new Set(); // Damaged: everything is open again.
  }
}

/** Which parts of the list are folded; kept from one start to the next. */
export function useOpenSections() {
  const [open, setOpen] = useState(() => ({
    pinned: readStoredOpen('pinned'),
    projects: readStoredOpen('projects'),
    chats: readStoredOpen('chats'),
  }));
  const [closedFolders, setClosedFolders] = useState(readStoredClosedFolders);
  return {
    open,
    closedFolders,
    toggleSection(section: SectionName) {
      setOpen({ ...open, [section]: !open[section] });
      writeItem(SECTION_KEYS[section], String(!open[section]));
    },
    toggleFolder(path: string) {
      const next = new Set(closedFolders);
      if (!next.delete(path)) next.add(path);
      setClosedFolders(next);
      writeItem(FOLDERS_CLOSED_KEY, JSON.stringify([...next]));
    },
  };
}
