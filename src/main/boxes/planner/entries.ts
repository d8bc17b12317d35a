/** The places in `config.yaml` where a box's entries stand. A place of another shape throws. */
import { posix, win32 } from 'node:path';
import { isBoxProviderName } from '../../../shared/boxes/provider-name.ts';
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

export function removeProviderRows(config: YamlSession, keys: readonly string[]): void {
  const names = providerNames(config);
  for (const key of keys) check(names.indexOf(key) === names.lastIndexOf(key), 'provider 名称重复');
  for (const row of keys.map((key) => names.indexOf(key)).sort((a, b) => b - a))
    if (row >= 0) config.remove(['custom_providers', row]);
}

/** Whether the user or a box has a provider of this name. Engines tell neither case nor blanks from dashes. */
function hasProvider(config: YamlSession, name: string): boolean {
  const providers = config.get('providers') ?? [];
  const inMapping = isMapping(providers) ? Object.keys(providers) : [];
  const inList = Array.isArray(providers) ? providers.filter(isMapping).map((entry) => entry.name) : [];
  const same = (one: unknown) => String(one).trim().toLowerCase().replaceAll(' ', '-');
  return [...providerNames(config), ...inMapping, ...inList].some((other) => same(other) === same(name));
}

const ADDRESS_FIELDS = ['base_url', 'api_key', 'supports_vision'];

/** Whether this provider was a box's, and has no row any more: what still leads there is nobody's. */
const isLeft = (config: YamlSession, provider: unknown): boolean =>
  typeof provider === 'string' &&
  isBoxProviderName(provider) &&
  !hasProvider(config, provider.trim().replace(/^custom:/, ''));

/**
 * Takes out the addresses of boxes that went with their rows: messengers and jobs would go on writing to them. The model
 * keeps its name, and is there again with its row, unless the box is `disconnected`. Side tasks go back to the engine's
 * choice.
 */
export function forgetLeftRoutes(config: YamlSession, disconnected = false): void {
  const [model, auxiliary] = [config.get('model'), config.get('auxiliary')];
  if (isMapping(model) && isLeft(config, model.provider)) {
    for (const field of disconnected ? ['provider', 'default', ...ADDRESS_FIELDS] : ADDRESS_FIELDS)
      config.remove(['model', field]);
  }
  for (const [task, route] of Object.entries(isMapping(auxiliary) ? auxiliary : {})) {
    if (!isMapping(route) || !isLeft(config, route.provider)) continue;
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

/** What was made for a box and holds nothing any more becomes what it was. While its skills are listed, that isn't over. */
export function undoContainers(config: YamlSession, binding: ManagedBinding): void {
  for (const path of CONTAINERS) {
    const [was, value] = [binding.madeContainers?.[path], config.get(path)];
    if (was && value && Object.keys(value).length === 0) config.set(path, was === 'blank' ? null : undefined);
  }
  if (!binding.skillDirectory) delete binding.madeContainers;
}
