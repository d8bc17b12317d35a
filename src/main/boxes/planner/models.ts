/*
 * Brings a config's provider rows and the binding's owner records in line with a box's hello,
 * editing both in place. Withdrawn rows go first, then each usable model is written to its row,
 * and last come the routes whose provider has no row left. A model that can't be placed becomes an
 * issue while the others go on, but a config of the wrong shape throws. The same withdrawal also
 * runs on its own, from text to text, where no new models may come in yet.
 */
import type { ManagedBinding } from '../../box-manifest/index.ts';
import { isMapping, openYaml, type YamlSession } from '../../shared-files/index.ts';
import { refusalOf } from '../consent/refusals.ts';
import { check } from '../wire/fields.ts';
import type { BoxHello, BoxModel } from '../wire/hello.ts';
import { ENTRY_INVALID } from '../wire/odd-entries.ts';
import { forgetLeftRoutes, providerNames, removeProviderRows, selectsProvider, sideTasksOn } from './entries.ts';
import { CONSENT_NEEDED, type PlanIssue } from './types.ts';

/** No secret: a box asks for no key, but engines want to see one. */
const PLACEHOLDER_API_KEY = 'gqgzwci-brkcqhxu-sv-pxlq';

/** Brings the provider rows and their owner records in line with the hello. The models that wait stay as they are. */
export function planModels(
  config: YamlSession,
  binding: ManagedBinding,
  hello: BoxHello,
  waiting: readonly (string | null)[] = [],
): PlanIssue[] {
  withdrawModels(config, binding, hello);
  // Read after the withdrawal, since an index here serves as the row's index in the config. An
  // earlier list would point at a neighbour's row once rows had been removed.
  const names = providerNames(config);
  const odd = hello.odd.models.flatMap(({ key }): PlanIssue | [] =>
    key === undefined ? [] : { kind: 'model', key: modelKey(binding, hello.serialNumber, key), code: ENTRY_INVALID },
  );
  const issues = hello.catalog.items.flatMap((model): PlanIssue | [] => {
    // The first reason wins: a model that is both refused and waiting reports the refusal. Only
    // one with neither reason reaches the config.
    const code =
      modelRefusal(model) ??
      (waiting.includes(model.groupKey)
        ? CONSENT_NEEDED
        : placeModel(config, names, binding, hello.serialNumber, model));
    return code ? { kind: 'model', key: modelKey(binding, hello.serialNumber, model.groupKey), code } : [];
  });
  // Has to follow the placing. A route counts as left when no provider of its name exists, so a
  // row written just now still saves it.
  forgetLeftRoutes(config);
  return [...issues, ...odd];
}

/** Engines fill in `.env` wherever "${NAME}" stands. */
const modelRefusal = ({ modelName, baseUrl }: BoxModel) => refusalOf([modelName, baseUrl], []);

const ownerOf = ({ models }: ManagedBinding, serial: string, groupKey: string | null) =>
  models.find((it) => it.boxSerialNumber === serial && it.groupKey === groupKey);

/** The name of the model's provider row, also where there is none yet. */
export const modelKey = (binding: ManagedBinding, serial: string, groupKey: string | null) =>
  ownerOf(binding, serial, groupKey)?.key ?? (groupKey === null ? 'quorvel-box' : `quorvel-box-${groupKey}`);

function withdrawModels(config: YamlSession, binding: ManagedBinding, { catalog, odd, serialNumber }: BoxHello): void {
  const isSameBox = !binding.activeBoxSerial || binding.activeBoxSerial === serialNumber;
  // An older box names no model while it changes from one to the next.
  if (catalog.source === 'model' && catalog.items.length === 0 && isSameBox) return;
  // A refused model counts as withdrawn and loses its row, whereas a waiting one stays in this
  // list and so keeps its row.
  const usable = catalog.items.filter((item) => !modelRefusal(item)).map(({ groupKey }) => groupKey);
  const kept = new Set<unknown>([...usable, ...odd.models.flatMap(({ key }) => (key === undefined ? [] : [key]))]);
  // The serial must match too: when B2 takes over, B1's record for `chat` goes even if B2 offers a
  // `chat` of its own.
  const published = binding.models.filter(
    ({ boxSerialNumber, groupKey }) => boxSerialNumber === serialNumber && kept.has(groupKey),
  );
  keepModels(config, binding, published);
}

function keepModels(config: YamlSession, binding: ManagedBinding, kept: ManagedBinding['models']): void {
  // Compares by identity, so `kept` must hold the binding's own record objects, not copies.
  const withdrawn = binding.models.filter((owner) => !kept.includes(owner));
  removeProviderRows(
    config,
    withdrawn.map(({ key }) => key),
  );
  binding.models = kept;
}

/** Whether the box offers the model of this group. */
export type IsOffered = (groupKey: string | null) => boolean;

/** `config.yaml` without the models that the box has withdrawn, whose owner records go too. New ones don't come yet. */
export function withoutWithdrawn(configYaml: string, binding: ManagedBinding, isOffered: IsOffered): string {
  const config = openYaml(configYaml);
  keepModels(
    config,
    binding,
    binding.models.filter(({ groupKey }) => isOffered(groupKey)),
  );
  forgetLeftRoutes(config);
  return config.text();
}

function placeModel(
  config: YamlSession,
  names: unknown[],
  binding: ManagedBinding,
  serial: string,
  model: BoxModel,
): string | undefined {
  const { groupKey } = model;
  const owner = ownerOf(binding, serial, groupKey);
  const key = modelKey(binding, serial, groupKey);
  const found = names.indexOf(key);
  const isUsersName = namesProvider(config.get('providers'), key) || found >= 0;
  // Without any row both searches give -1 and agree. Names like [key, home, key] give 0 and 2, so
  // it is unclear which row to edit. Without an owner record, a single entry of that name is
  // already a conflict.
  if (found !== names.lastIndexOf(key) || (!owner && isUsersName)) return 'mcp-config-conflict';

  const route = { base_url: model.baseUrl, api_key: PLACEHOLDER_API_KEY, supports_vision: model.supportsImages };
  // `push` answers the new length: with two names before, the new row is 2. It also keeps the list
  // in step for the next model.
  const row = found < 0 ? names.push(key) - 1 : found;
  for (const [field, value] of Object.entries({ name: key, model: model.modelName, ...route })) {
    config.set(['custom_providers', row, field], value);
  }
  // The chosen model holds its own copy of the name and address, which would go stale if only the
  // row changed.
  if (selectsProvider(config, key)) {
    for (const [field, value] of Object.entries({ default: model.modelName, ...route }))
      config.set(['model', field], value);
  }
  for (const task of sideTasksOn(config, key)) {
    // Only fields that already hold something are renewed; an empty or absent one stays so.
    for (const [field, value] of Object.entries({ model: model.modelName, base_url: model.baseUrl }))
      if (config.get(['auxiliary', task, field])) config.set(['auxiliary', task, field], value);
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
