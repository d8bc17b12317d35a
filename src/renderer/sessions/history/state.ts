import type { CachedSession } from '../../../shared/history/sessions.ts';
import type { SessionDeletionRequest } from '../deletion/exchange.ts';
import { type Ownership, UNKNOWN_OWNERSHIP } from '../deletion/ownership.ts';
import type { Hit } from './reads.ts';
import type { SourceFilter } from './sources.ts';

export const PAGE_SIZE = 50;

/** A search costs what it shows, so it begins with few. */
export const FIRST_HITS = 20;

export const ownershipFilters = ['all', 'chat', 'project'] as const;
export type OwnershipFilter = (typeof ownershipFilters)[number];

export interface HistoryState {
  source: SourceFilter;
  rows: readonly CachedSession[];
  /** How many rows are held at most; each page adds to it. */
  limit: number;
  hasMore: boolean;
  list: 'loading' | 'idle' | 'failed';
  nextPage: 'loading' | 'idle' | 'failed';

  /** As it was typed. */
  query: string;
  hits: readonly Hit[];
  /** How many hits are shown at most. */
  hitLimit: number;
  moreHits: 'none' | 'there' | 'loading';
  search: 'loading' | 'idle' | 'failed';

  /** The last that was read. It may still be shown while `checking`, but nothing is selected or deleted by it. */
  ownership: Ownership;
  checking: boolean;
  upgradeRequired: boolean;
  ownershipFilter: OwnershipFilter;
  /** A folder, or '' for all projects. */
  project: string;

  /** Absent outside the selection mode. Each id with the project folders that it had when it was ticked. */
  selection?: ReadonlyMap<string, readonly string[]>;
  deletion?: SessionDeletionRequest;
}

export const FIRST_PAGE = { rows: [], limit: PAGE_SIZE, hasMore: false, list: 'loading', nextPage: 'idle' } as const;

export const INITIAL_STATE: HistoryState = {
  ...FIRST_PAGE,
  source: 'history',
  query: '',
  hits: [],
  hitLimit: FIRST_HITS,
  moreHits: 'none',
  search: 'idle',
  ownership: UNKNOWN_OWNERSHIP,
  checking: false,
  upgradeRequired: false,
  ownershipFilter: 'all',
  project: '',
};

/** The state as those who change it see it. */
export interface HistoryCell {
  get(): HistoryState;
  change(next: Partial<HistoryState>): void;
}

export const isSearching = (state: HistoryState): boolean => state.query.trim() !== '';

/** What the page has to show, before the ownership filter. */
export const displayed = (state: HistoryState): readonly { id: string }[] =>
  isSearching(state) ? state.hits : state.rows;

export function matchesOwnership({ ownership, ownershipFilter, project }: HistoryState, id: string): boolean {
  if (ownershipFilter === 'all') return true;
  const folders = ownership.get(id)?.projectFolders;
  if (!folders) return false;
  if (ownershipFilter === 'chat') return folders.length === 0;
  return project ? folders.includes(project) : folders.length > 0;
}
