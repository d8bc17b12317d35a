/*
 * Holds which sidebar sections and project folders are folded, as React state backed by stored
 * items. The stored values are read when the hook first renders; after that each toggle updates
 * the state and writes the new value through in the same call.
 */
import { useState } from 'react';
import { jsonOf, textsOf } from '../../../shared/record.ts';
import { readItem, rootScopedKey, writeItem } from '../../storage.ts';

const SECTION_KEYS = {
  pinned: 'ostrel.sidebar.pinnedOpen',
  projects: 'ostrel.sidebar.projectsOpen',
  chats: 'ostrel.sidebar.chatsOpen',
};
const FOLDERS_CLOSED_KEY = rootScopedKey('ostrel.sidebar.closedProjectFolders');

export type SectionName = keyof typeof SECTION_KEYS;

/**
 * Whatever is stored other than 'false' counts as open, so a section without a stored choice
 * starts unfolded.
 */
const readStoredOpen = (section: SectionName) => readItem(SECTION_KEYS[section]) !== 'false';

/** Of a damaged list everything is open again. */
const readStoredClosedFolders = (): Set<string> =>
  new Set(textsOf(jsonOf(readItem(FOLDERS_CLOSED_KEY))).filter(Boolean));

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
      // A fresh Set is needed, since React skips the redraw when it gets the same object back.
      const next = new Set(closedFolders);
      if (!next.delete(path)) next.add(path);
      setClosedFolders(next);
      writeItem(FOLDERS_CLOSED_KEY, JSON.stringify([...next]));
    },
  };
}
