import { useState, useSyncExternalStore } from 'react';
import { readItem, writeItem } from '../../storage.ts';

const SIDEBAR_COLLAPSED_KEY = 'ostrel.sidebar.collapsed';
/** Narrower, as at a zoom of 200 %, the page needs the room. */
const narrow = window.matchMedia('(width < 640px)');

function onNarrow(changed: () => void): () => void {
  narrow.addEventListener('change', changed);
  return () => narrow.removeEventListener('change', changed);
}

/** Whether the sidebar is folded: as the user chose, but in a narrow window until it is unfolded there. */
export function useFolded(): [folded: boolean, toggle: () => void] {
  const [chosen, setChosen] = useState(() => readItem(SIDEBAR_COLLAPSED_KEY) === 'true');
  const [unfoldedInNarrow, setUnfoldedInNarrow] = useState(false);
  const isNarrow = useSyncExternalStore(onNarrow, () => narrow.matches);
  if (isNarrow) return [!unfoldedInNarrow, () => setUnfoldedInNarrow(!unfoldedInNarrow)];
  return [
    chosen,
    () => {
      setChosen(!chosen);
      writeItem(SIDEBAR_COLLAPSED_KEY, String(!chosen));
    },
  ];
}
