/** A box's own address stands in what it publishes, and so in the profiles. */
import type { ManagedBinding } from '../../box-manifest/index.ts';
import { isMapping, type YamlSession } from '../../shared-files/index.ts';
import { providerNames, selectsProvider, sideTasksOn } from '../planner/entries.ts';

/** The address, but not as a part of a longer one. */
export const addressPattern = (address: string) =>
  new RegExp(`(?<![\\d.])${address.replaceAll('.', '\\.') || '(?!)'}(?![\\d.])`, 'g');

/**
 * Brings what this box wrote to its present address, also what the plan leaves as it was: whoever answers at the old one
 * may be a stranger.
 */
export function followBox(
  config: YamlSession,
  binding: ManagedBinding,
  serial: string,
  from: string,
  to: string,
): void {
  if (from === to) return;
  const names = providerNames(config);
  const isOwn = ({ boxSerialNumber }: { boxSerialNumber: string }) => boxSerialNumber === serial;
  const moved = (value: unknown) => JSON.parse(JSON.stringify(value).replace(addressPattern(from), to));
  const follow = (path: (string | number)[]) => {
    const value = config.get(path);
    if (value !== undefined) config.set(path, moved(value));
  };
  for (const { key } of binding.models.filter(isOwn)) {
    if (names.includes(key)) follow(['custom_providers', names.indexOf(key), 'base_url']);
    if (isMapping(config.get('model')) && selectsProvider(config, key)) follow(['model', 'base_url']);
    for (const task of sideTasksOn(config, key)) follow(['auxiliary', task, 'base_url']);
  }
  for (const { key } of binding.mcpServers.filter(isOwn)) follow(['mcp_servers', key]);
}
