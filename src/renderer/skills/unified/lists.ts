/** What the page lists, out of three sources that are never merged: installed, managed and curated skills. */
import type { ManagedSkill, ManagedSkillView } from '../../../shared/boxes/managed-skill-view.ts';
import type { PlazaCatalogItem, SkillCatalogEntry } from '../../../shared/skills/records.ts';

export const sources = ['all', 'managed', 'personal', 'builtin'] as const;
export type Source = (typeof sources)[number];

export const sourceKeys: Record<Source, string> = {
  all: 'skills.sourceAll',
  managed: 'skills.sourceManaged',
  personal: 'skills.sourcePersonal',
  builtin: 'skills.sourceBuiltin',
};

export function skillSource({ sourceKind }: SkillCatalogEntry): Source | undefined {
  if (sourceKind === 'bundle') return undefined;
  return sourceKind === 'builtin' ? 'builtin' : 'personal';
}

export const titleOf = (skill: { name: string; displayName?: string }) => skill.displayName || skill.name;

export interface Loaded {
  installed: SkillCatalogEntry[];
  catalog: PlazaCatalogItem[];
  loading: boolean;
  /** Why the installed skills couldn't be read. */
  installedError?: { cause: unknown };
  catalogError: boolean;
}

export interface InstalledRow {
  skill: SkillCatalogEntry;
  /** Tells it from another of the same title and source. */
  hint?: string;
  update?: PlazaCatalogItem;
  /** It came on its own, not in a bundle and not by the user's hand. */
  isSingle: boolean;
  removable: boolean;
}

export interface ManagedRow extends ManagedSkill {
  hint?: string;
}

/** A list that may still lack rows shows no numbers, and never says that it is empty. */
export interface Count {
  shown: number;
  total: number;
  complete: boolean;
}

const onceEach = <T>(rows: T[], key: (row: T) => string) => [...new Map(rows.map((row) => [key(row), row])).values()];

export function listsOf(loaded: Loaded, managed: ManagedSkillView, source: Source, search: string) {
  const query = search.trim().toLowerCase();
  const matches = ({ displayName = '', name, description }: SkillCatalogEntry | PlazaCatalogItem) =>
    `${displayName} ${name} ${description}`.toLowerCase().includes(query);
  const showsManaged = source === 'all' || source === 'managed';

  const own = onceEach(
    loaded.installed.filter((skill) => source === 'all' || skillSource(skill) === source),
    ({ path }) => path,
  );
  const shared = showsManaged ? managed.rows : [];
  const offered = source === 'all' ? loaded.catalog.filter((item) => !item.installed) : [];
  const available = onceEach(offered, ({ name, url }) => `${name} ${url}`);

  const installedRows = own.filter(matches).map((skill) => installedRow(skill, loaded));
  const managedRows = shared
    .filter(({ name }) => name.toLowerCase().includes(query))
    .map(
      (row): ManagedRow =>
        shared.some(({ id, name }) => name === row.name && id !== row.id) ? { ...row, hint: row.id } : row,
    );
  const curatedRows = available.filter(matches);

  const managedInDoubt = showsManaged && managed.state !== 'none' && managed.state !== 'ready';
  const installedFailed = source !== 'managed' && loaded.installedError !== undefined;
  const complete = !loaded.loading && !installedFailed && !managedInDoubt;
  const curatedComplete = source === 'all' ? !loaded.loading && !loaded.catalogError : source !== 'managed' || complete;
  const installed: Count = {
    shown: installedRows.length + managedRows.length,
    total: own.length + shared.length,
    complete,
  };
  const curated: Count = { shown: curatedRows.length, total: available.length, complete: curatedComplete };
  return { installedRows, managedRows, curatedRows, installed, curated, managedInDoubt, installedFailed };
}

/** Update and removal go by name, so they are offered only where the name is the skill's alone. */
function installedRow(skill: SkillCatalogEntry, { installed, catalog }: Loaded): InstalledRow {
  const isUnique = installed.filter(({ name }) => name === skill.name).length === 1;
  const hasDouble = installed.some(
    (other) =>
      other.path !== skill.path && skillSource(other) === skillSource(skill) && titleOf(other) === titleOf(skill),
  );
  const isSingle = skill.sourceKind === 'plaza' || skill.sourceKind === 'imported';
  return {
    skill,
    hint: hasDouble ? skill.path.split(/[\\/]/).slice(-2).join('/') : undefined,
    update: catalog.find((item) => isUnique && item.name === skill.name && item.installed && item.updateAvailable),
    isSingle,
    removable: isUnique && isSingle,
  };
}
