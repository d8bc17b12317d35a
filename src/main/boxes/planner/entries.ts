/** The places in `config.yaml` where a box's entries stand. A place of another shape throws. */
import { posix, win32 } from 'node:path';
import type { ManagedBinding } from '../../box-manifest/index.ts';
import { isMapping, type YamlSession } from '../../shared-files/index.ts';
import { check } from '../wire/fields.ts';

/** The inner ones first. */
const CONTAINERS = ['custom_providers', 'mcp_servers', 'skills.external_dirs', 'skills'];

export const isAbsoluteAnywhere = (path: string) => posix.isAbsolute(path) || win32.isAbsolute(path);

export function mappingAt(config: YamlSession, path: string): Record<string, unknown> {
  const found = config.get(path) ?? {};
  check(isMapping(found), 'config-invalid');
  return found;
}

/** The names of all provider rows, in their order. A box may have hundreds: this is read once for all of them. */
export function providerNames(config: YamlSession): unknown[] {
  const rows = config.get('custom_providers') ?? [];
  check(Array.isArray(rows) && rows.every(isMapping), 'custom_providers 不是序列');
  return rows.map(({ name }) => name);
}

/** The engine's side tasks on them go back to the engine's choice: their settings would still lead to the address. */
export function removeProviderRows(config: YamlSession, keys: readonly string[]): void {
  const names = providerNames(config);
  for (const key of keys) check(names.indexOf(key) === names.lastIndexOf(key), 'provider 名称重复');
  for (const row of keys.map((key) => names.indexOf(key)).sort((a, b) => b - a))
    if (row >= 0) config.remove(['custom_providers', row]);
  for (const task of keys.flatMap((key) => sideTasksOn(config, key))) {
    for (const [field, value] of Object.entries({ provider: 'auto', model: '', base_url: '' }))
      config.set(['auxiliary', task, field], value);
  }
}

/** The engine's side tasks that run on this provider. */
export function sideTasksOn(config: YamlSession, key: string): string[] {
  const tasks = config.get('auxiliary');
  return Object.entries(isMapping(tasks) ? tasks : {}).flatMap(([task, route]) =>
    isMapping(route) && [key, `custom:${key}`].includes(String(route.provider)) ? task : [],
  );
}

/** Whether the profile's own model is the one of this provider row. */
export function selectsProvider(config: YamlSession, key: string): boolean {
  const { provider } = mappingAt(config, 'model');
  return provider === key || provider === `custom:${key}`;
}

export function serviceKey({ mcpServers }: ManagedBinding, name: string): string {
  return mcpServers.find((owner) => owner.name === name)?.key ?? `box-${name}`;
}

/** Whether the user has a server of their own where this service would go. */
export function isServiceKeyTaken(config: YamlSession, binding: ManagedBinding, name: string): boolean {
  const isOwned = binding.mcpServers.some((owner) => owner.name === name);
  return !isOwned && Object.hasOwn(mappingAt(config, 'mcp_servers'), serviceKey(binding, name));
}

export function skillDirectories(config: YamlSession): string[] {
  const listed = mappingAt(config, 'skills').external_dirs ?? [];
  check(Array.isArray(listed) && listed.every((item) => typeof item === 'string'), 'skill-directories-invalid');
  return listed;
}

export function unlistSkillDirectory(config: YamlSession, directory: string): void {
  const index = skillDirectories(config).indexOf(directory);
  if (index >= 0) config.remove(['skills', 'external_dirs', index]);
}

/** Runs `edit`, and notes in the binding which lists and mappings it had to make. */
export function notingContainers<T>(config: YamlSession, binding: ManagedBinding, edit: () => T): T {
  const before = CONTAINERS.map((path) => ({ path, value: config.get(path) }));
  const result = edit();
  for (const { path, value } of before) {
    if (value || !config.get(path)) continue;
    binding.madeContainers = { ...binding.madeContainers, [path]: value === null ? 'blank' : 'missing' };
  }
  return result;
}

/** What was made for a box and holds nothing any more becomes what it was. */
export function undoContainers(config: YamlSession, binding: ManagedBinding): void {
  for (const path of CONTAINERS) {
    const [was, value] = [binding.madeContainers?.[path], config.get(path)];
    if (was && value && Object.keys(value).length === 0) config.set(path, was === 'blank' ? null : undefined);
  }
  delete binding.madeContainers;
}
