import type { SessionDeletionOwnership } from '../../../shared/history/items.ts';
import type { SessionDeletionRequest } from '../deletion/exchange.ts';
import { sameDeletionFolders } from '../deletion/ownership.ts';
import { displayed, type HistoryState, isSearching, matchesOwnership } from './state.ts';

type Selection = HistoryState['selection'];

/** The rows or their ownership are still being read; selecting and deleting wait. */
export const isPending = (state: HistoryState): boolean =>
  state.checking || (isSearching(state) ? state.search : state.list) === 'loading';

/** The rows in view whose ownership is verified. */
function selectable(state: HistoryState): Map<string, SessionDeletionOwnership> {
  const rows = new Map<string, SessionDeletionOwnership>();
  for (const { id } of displayed(state)) {
    const owner = state.ownership.get(id);
    if (owner && matchesOwnership(state, id)) rows.set(id, owner);
  }
  return rows;
}

/** Without the rows that are out of view, or belong to other projects than when they were ticked. */
export function pruned(state: HistoryState): Selection {
  if (!state.selection || isPending(state)) return state.selection;
  const rows = selectable(state);
  const kept = [...state.selection].filter(([id, folders]) => {
    const owner = rows.get(id);
    return owner && sameDeletionFolders(folders, owner.projectFolders);
  });
  return kept.length === state.selection.size ? state.selection : new Map(kept);
}

export function describeSelection(state: HistoryState) {
  const pending = isPending(state);
  const rows = [...selectable(state)];
  const chatIds = rows.filter(([, owner]) => owner.projectFolders.length === 0).map(([id]) => id);
  // Two segments of one conversation count once.
  const chosen = new Set(pending ? [] : rows.filter(([id]) => state.selection?.has(id)).map(([, owner]) => owner));
  return {
    pending,
    canSelect: !pending && rows.length > 0,
    chatIds,
    allChatsSelected: chatIds.length > 0 && chatIds.every((id) => state.selection?.has(id)),
    count: chosen.size,
    projectCount: [...chosen].filter((owner) => owner.projectFolders.length > 0).length,
  };
}

/** With `throughout`, what is ticked takes along the chats between it and the row that was ticked last. */
export function withToggled(state: HistoryState, id: string, throughout = false): Selection {
  const owner = state.ownership.get(id);
  if (!state.selection || !owner || isPending(state)) return state.selection;
  const next = new Map(state.selection);
  if (next.delete(id)) return next;
  if (throughout) for (const between of chatsBetween(state, [...next.keys()].at(-1), id)) next.set(between, []);
  return next.set(id, owner.projectFolders);
}

function chatsBetween(state: HistoryState, one: string | undefined, other: string): string[] {
  const rows = [...selectable(state)];
  const [first = 0, last = 0] = [one, other].map((id) => rows.findIndex((row) => row[0] === id)).sort((a, b) => a - b);
  if (first === -1) return [];
  return rows.slice(first + 1, last).flatMap(([id, owner]) => (owner.projectFolders.length === 0 ? [id] : []));
}

/** Conversations of projects are selected one by one only. */
export function withAllChatsToggled(state: HistoryState): Selection {
  const { pending, chatIds, allChatsSelected } = describeSelection(state);
  if (!state.selection || pending) return state.selection;
  const next = new Map(state.selection);
  for (const id of chatIds) {
    if (allChatsSelected) next.delete(id);
    else next.set(id, []);
  }
  return next;
}

export function deletionOfSelection(state: HistoryState, profile: string): SessionDeletionRequest | undefined {
  if (!state.selection?.size || isPending(state)) return undefined;
  return { kind: 'bulk', ids: [...state.selection.keys()], profile, folders: state.selection };
}
