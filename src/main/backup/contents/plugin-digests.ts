import { hash } from 'node:crypto';

/** Puts the digests of single files together to one for each plugin; their order doesn't count. */
export function createPluginDigests() {
  const files = new Map<string, string[]>();
  return {
    add(path: readonly string[], digest: string): void {
      const [plugin = '', ...rest] = path;
      files.set(plugin, [...(files.get(plugin) ?? []), `${rest.join('/')}\0${digest}`]);
    },
    all: () =>
      Object.fromEntries([...files].map(([plugin, lines]) => [plugin, hash('sha256', lines.sort().join('\n'))])),
  };
}
