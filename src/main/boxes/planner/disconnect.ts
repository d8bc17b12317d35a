import { checkedManifest, type ManagedBinding } from '../../box-manifest/index.ts';
import { isMapping, openYaml } from '../../shared-files/index.ts';
import { removeProviderRows, selectsProvider, undoContainers, unlistSkillDirectory } from './entries.ts';
import type { ManagedPlan } from './types.ts';

const ROUTE_FIELDS = ['provider', 'default', 'base_url', 'api_key', 'supports_vision'];

/** One profile's `config.yaml` and binding without the entries of this box. Its secrets and packages stay listed. */
export function planManagedDisconnect(
  configYaml: string,
  manifest: ManagedBinding,
  serial: string,
  removeSkillDirectory: boolean,
): Pick<ManagedPlan, 'configYaml' | 'manifest'> {
  const binding = checkedManifest(manifest);
  const config = openYaml(configYaml);
  const isOwn = ({ boxSerialNumber }: { boxSerialNumber: string }) => boxSerialNumber === serial;

  const keys = binding.models.filter(isOwn).map(({ key }) => key);
  removeProviderRows(config, keys);
  for (const key of keys) {
    if (!isMapping(config.get('model')) || !selectsProvider(config, key)) continue;
    for (const field of ROUTE_FIELDS) config.remove(['model', field]);
  }
  for (const { key } of binding.mcpServers.filter(isOwn)) config.remove(['mcp_servers', key]);
  binding.models = binding.models.filter((owner) => !isOwn(owner));
  binding.mcpServers = binding.mcpServers.filter((owner) => !isOwn(owner));

  if (binding.activeBoxSerial === serial) {
    binding.activeBoxSerial = null;
    if (removeSkillDirectory && binding.skillDirectory) {
      unlistSkillDirectory(config, binding.skillDirectory);
      delete binding.skillDirectory;
    }
    undoContainers(config, binding);
  }
  return { configYaml: config.text(), manifest: binding };
}
