/** A project folder by its name; with its parent in brackets where the name alone could mislead. */
export function projectLabel(folder: string, withParent = false): string {
  const path = folder.replace(/[/\\]+$/, '');
  const separator = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'));
  const name = path.slice(separator + 1) || folder;
  return withParent && separator >= 0 ? `${name} (${path.slice(0, separator) || '/'})` : name;
}

/** The labels of these folders in their order; only those that share a name show their parents. */
export function projectLabels(folders: Iterable<string>): Map<string, string> {
  const distinct = [...new Set(folders)];
  const byName = Map.groupBy(distinct, (folder) => projectLabel(folder));
  return new Map(
    distinct.map((folder) => [folder, projectLabel(folder, byName.get(projectLabel(folder))?.length !== 1)]),
  );
}
