import { type CachedSession, compareSessionActivity, sessionActivityTime } from '../../../shared/history/sessions.ts';

/** What the sidebar keeps of a conversation. */
export type SidebarSessionRow = Pick<
  CachedSession,
  'id' | 'title' | 'startedAt' | 'lastActivityAt' | 'activityOrder' | 'contextFolder' | 'source'
>;

export function sidebarRow(session: CachedSession): SidebarSessionRow {
  const { id, title, startedAt, lastActivityAt, activityOrder, contextFolder, source } = session;
  return { id, title, startedAt, lastActivityAt, activityOrder, contextFolder: contextFolder ?? null, source };
}

/** Whether two lists look the same, so that a refresh without news redraws nothing. */
export function sameSessions(one: readonly SidebarSessionRow[], other: readonly SidebarSessionRow[]): boolean {
  return (
    one.length === other.length &&
    one.every((row, index) => {
      const twin = other[index];
      return (
        row.id === twin?.id &&
        row.title === twin.title &&
        row.startedAt === twin.startedAt &&
        row.lastActivityAt === twin.lastActivityAt &&
        row.activityOrder === twin.activityOrder &&
        row.contextFolder === twin.contextFolder
      );
    })
  );
}

interface ProjectGroup {
  path: string;
  name: string;
  sessions: SidebarSessionRow[];
}

interface SessionSections {
  pinned: SidebarSessionRow[];
  projects: ProjectGroup[];
  chats: SidebarSessionRow[];
}

/** Pinned conversations stand apart, yet still lift the project that they belong to. */
export function groupSessionsByWorkspace(
  sessions: readonly SidebarSessionRow[],
  pinnedIds: ReadonlySet<string>,
): SessionSections {
  const pinned: SidebarSessionRow[] = [];
  const chats: SidebarSessionRow[] = [];
  const groups = new Map<string, ProjectGroup>();
  const latest = new Map<string, number>();
  for (const row of [...sessions].sort(compareSessionActivity)) {
    const path = row.contextFolder?.trim() ?? '';
    if (path) latest.set(path, Math.max(latest.get(path) ?? 0, sessionActivityTime(row)));
    if (pinnedIds.has(row.id)) pinned.push(row);
    else if (!path) chats.push(row);
    else {
      const group = groups.get(path) ?? { path, name: folderName(path), sessions: [] };
      group.sessions.push(row);
      groups.set(path, group);
    }
  }
  const projects = [...groups.values()].sort(
    (a, b) => (latest.get(b.path) ?? 0) - (latest.get(a.path) ?? 0) || (a.path < b.path ? -1 : 1),
  );
  return { pinned, projects, chats };
}

/** The last part of a folder's path, as either system writes it. */
export function folderName(path: string): string {
  return path.split(/[/\\]/).filter(Boolean).at(-1) ?? path;
}

/** The loaded rows, and the pinned conversations that stand further down. */
export function withPinnedRows(
  loaded: readonly SidebarSessionRow[],
  pinned: readonly SidebarSessionRow[],
  pinnedIds: ReadonlySet<string>,
): SidebarSessionRow[] {
  const known = new Set(loaded.map(({ id }) => id));
  return [...loaded, ...pinned.filter(({ id }) => pinnedIds.has(id) && !known.has(id))];
}
