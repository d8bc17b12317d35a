export interface DirectoryEntry {
  name: string;
  isDirectory: boolean;
}

/** Folders first, each group by name as people sort them. */
export function sortEntries(entries: readonly DirectoryEntry[], locale?: string): DirectoryEntry[] {
  const { compare } = new Intl.Collator(locale);
  return entries.toSorted((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name));
}
