/*
 * Works on text and data alone: the rewritten config and binding are returned, and no file is
 * touched. The binding's lists say which config entries belong to a box, so the config is cleared
 * before those lists are shortened.
 */
import { checkedManifest, type ManagedBinding } from '../../box-manifest/index.ts';
import { openYaml } from '../../shared-files/index.ts';
import { forgetLeftRoutes, removeProviderRows, undoContainers, unlistSkillDirectory } from './entries.ts';
import type { ManagedPlan } from './types.ts';

/**
 * One profile's `config.yaml` and binding without the entries of all boxes but `present`; null when the last one goes.
 * Its secrets and packages stay listed.
 */
export function planManagedDisconnect(
  configYaml: string,
  manifest: ManagedBinding,
  present: string | null,
  removeSkillDirectory: boolean,
): Pick<ManagedPlan, 'configYaml' | 'manifest'> {
  const binding = checkedManifest(manifest);
  const config = openYaml(configYaml);
  // With `present` null nobody stays, and the entries of all boxes go.
  const stays = ({ boxSerialNumber }: { boxSerialNumber: string }) => boxSerialNumber === present;
  const goes = (owner: { boxSerialNumber: string }) => !stays(owner);

  removeProviderRows(
    config,
    binding.models.filter(goes).map(({ key }) => key),
  );
  for (const { key } of binding.mcpServers.filter(goes)) config.remove(['mcp_servers', key]);
  forgetLeftRoutes(config, present === null);
  binding.models = binding.models.filter(stays);
  binding.mcpServers = binding.mcpServers.filter(stays);

  // Skills and containers belong to the active box. With "B1" present they stay if "B1" is active
  // and are undone if "B2" is.
  if (present === null || binding.activeBoxSerial !== present) {
    binding.activeBoxSerial = null;
    if (removeSkillDirectory && binding.skillDirectory) {
      // Needs the recorded directory, so it comes before the record is deleted.
      unlistSkillDirectory(config, binding.skillDirectory);
      delete binding.skillDirectory;
    }
    undoContainers(config, binding);
  }
  return { configYaml: config.text(), manifest: binding };
}
