import type { ManagedBinding } from '../../box-manifest/index.ts';
import { isMapping, type YamlSession } from '../../shared-files/index.ts';
import { check, isSafeKey } from '../wire/fields.ts';
import type { BoxHello, BoxModel } from '../wire/hello.ts';
import { providerRows, removeProviderRow, selectsProvider } from './entries.ts';
import type { PlanIssue } from './types.ts';

/** No secret: a box asks for no key, but engines want to see one. */
const PLACEHOLDER_API_KEY = 'gqgzwci-brkcqhxu-sv-pxlq';

/** Brings the provider rows and their owner records in line with the hello. */
export function planModels(config: YamlSession, binding: ManagedBinding, hello: BoxHello): PlanIssue[] {
  withdrawModels(config, binding, hello);
  return hello.catalog.items.flatMap((model) => placeModel(config, binding, hello.serialNumber, model) ?? []);
}

function withdrawModels(config: YamlSession, binding: ManagedBinding, { catalog, serialNumber }: BoxHello): void {
  const isSameBox = !binding.activeBoxSerial || binding.activeBoxSerial === serialNumber;
  // An older box names no model while it changes from one to the next.
  if (catalog.source === 'model' && catalog.items.length === 0 && isSameBox) return;
  const published = binding.models.filter(
    (owner) => owner.boxSerialNumber === serialNumber && catalog.items.some((item) => item.groupKey === owner.groupKey),
  );
  for (const owner of binding.models) if (!published.includes(owner)) removeProviderRow(config, owner.key);
  binding.models = published;
}

function placeModel(
  config: YamlSession,
  binding: ManagedBinding,
  serial: string,
  model: BoxModel,
): PlanIssue | undefined {
  const { groupKey } = model;
  check(groupKey === null || isSafeKey(groupKey), '无效配置键');
  const owner = binding.models.find((it) => it.boxSerialNumber === serial && it.groupKey === groupKey);
  const key = owner?.key ?? (groupKey === null ? 'quorvel-box' : `quorvel-box-${groupKey}`);
  const rows = providerRows(config, key);
  const isUsersName = namesProvider(config.get('providers'), key) || rows.length > 0;
  if (rows.length > 1 || (!owner && isUsersName)) return { key, code: 'mcp-config-conflict' };

  const route = { base_url: model.baseUrl, api_key: PLACEHOLDER_API_KEY, supports_vision: model.supportsImages };
  const row = rows[0] ?? (config.get('custom_providers') as unknown[] | null | undefined)?.length ?? 0;
  for (const [field, value] of Object.entries({ name: key, model: model.modelName, ...route })) {
    config.set(['custom_providers', row, field], value);
  }
  if (selectsProvider(config, key)) {
    for (const [field, value] of Object.entries({ default: model.modelName, ...route }))
      config.set(['model', field], value);
  }
  if (!owner) binding.models.push({ key, boxSerialNumber: serial, groupKey });
  return undefined;
}

function namesProvider(providers: unknown, key: string): boolean {
  if (providers === undefined || providers === null) return false;
  if (isMapping(providers)) return Object.hasOwn(providers, key);
  check(Array.isArray(providers) && providers.every(isMapping), 'config-invalid');
  return providers.some(({ name }) => name === key);
}
