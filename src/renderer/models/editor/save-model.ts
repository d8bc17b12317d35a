/*
 * Carries an edited form to the engine in a fixed order: the key, the binding of a personal
 * provider, the row, and at last the profile's default. The result of the binding decides under
 * which provider name and address the row is saved. An existing row takes the default along if it
 * was the default and now runs differently; a new one becomes the default only in an offline
 * installation. Nothing is kept here between calls.
 */
import type { PersonalProvider } from '../../../shared/models/model-change.ts';
import { isSameEndpoint, isSameHost } from '../../../shared/models/model-route.ts';
import {
  customProviderEnvKey,
  envKeyForCustomProvider,
  hostDerivedEnvKeyForUrl,
} from '../../../shared/models/provider-keys.ts';
import { namedAddress } from '../../../shared/models/providers.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { isCustomProvider, ownKeyAddress, takesAddress } from '../../providers/index.ts';
import { isDefaultRow, moveDefault } from '../library/default-route.ts';
import { isNamedByCatalog, routeAddressOf } from '../library/rows.ts';
import { formOf, keyNameOf, type ModelForm, vendorVariableOf } from './form.ts';

type Fields = Pick<ListedModel, 'name' | 'provider' | 'model' | 'baseUrl'> & { supportsVision: boolean | null };

/**
 * Saves the form as a new row or into `row`, with its key. Answers the name of a new one, which is another's if its route
 * is saved already. Rejects at the first step that fails; those before it stay.
 */
export async function saveModel(
  form: ModelForm,
  row: ListedModel | undefined,
  profile: string,
  local: boolean,
): Promise<string | undefined> {
  if (row?.boxReadOnly) return undefined;
  const api = window.ostrelAPI;
  // Empty or non-numeric text parses to NaN, which fails the comparison just as 0 does, so both
  // end as null.
  const tokens = Number.parseInt(form.contextLength, 10);
  const contextLength = tokens > 0 ? tokens : null;
  // Three answers are told apart: undefined leaves the saved window, null clears it, and a number
  // sets it.
  const newWindow = form.contextLength.trim() === formOf(row).contextLength ? undefined : contextLength;
  // For such a row only the window is written; its key, its binding and the default are not
  // touched.
  if (row && isNamedByCatalog(row)) return void (await updateFields(row, {}, newWindow, profile));
  // First: a stored key decides whether its vendor has to be bound.
  if (form.key !== undefined) await storeKey(vendorVariableOf(form, row, local), form.key.trim(), profile);
  const binding = await bindingFor(form, row, profile);
  const bound = binding && (await api.bindPersonalProvider(binding, profile));
  // An engine elsewhere would send the key of a named server to whatever address the name comes with.
  const leavesHost = row?.baseUrl && isCustomProvider(form.provider) && !isSameHost(row.baseUrl, form.baseUrl);
  if (!bound && isCustomProvider(form.provider)) await storeUnboundKey(form, profile);

  // A bound name wins. Otherwise a custom provider that moves to another host, say from
  // localhost:1 to localhost:2, is saved as plain custom. With a binding, the address is the bound
  // one, which for a vendor isn't what the form holds.
  const fields: Fields = {
    name: form.name.trim(),
    model: form.model.trim(),
    provider: bound || (leavesHost ? 'custom' : form.provider),
    baseUrl: bound && binding ? binding.baseUrl : (namedAddress(form.provider, form.baseUrl) ?? form.baseUrl.trim()),
    supportsVision: form.vision === 'auto' ? null : form.vision === 'true',
  };
  if (!row) return addRow(fields, contextLength, profile);
  await updateRow(row, fields, newWindow, profile);
  return undefined;
}

/**
 * Undefined means that nothing is to be bound, and the row is then saved under the provider of the
 * form.
 */
async function bindingFor(form: ModelForm, row: ListedModel | undefined, profile: string) {
  const { provider } = form;
  const [baseUrl, key] = [form.baseUrl.trim(), form.key?.trim()];
  const binding: PersonalProvider = { provider, baseUrl, model: form.model.trim(), apiMode: row?.apiMode };
  if (!takesAddress(provider)) {
    // A managed row that keeps its vendor stays at its managed endpoint, even if the user has a
    // key for that vendor.
    if (row?.managedEndpoint && row.provider === provider) return undefined;
    const address = ownKeyAddress(provider, await window.ostrelAPI.getEnv(profile));
    return address ? { ...binding, baseUrl: address } : undefined;
  }
  // True only if the edited row keeps its provider, so a new row never moves a server.
  const movesServer = row?.provider === provider;
  return baseUrl ? { ...binding, key, formerUrl: row?.baseUrl, movesServer } : undefined;
}

/** For a row without an address, and for an engine on another machine. */
async function storeUnboundKey(form: ModelForm, profile: string): Promise<void> {
  // An undefined key was not touched and nothing is written; an empty one was cleared and is
  // written as such.
  const [name, baseUrl, key] = [keyNameOf(form), form.baseUrl.trim(), form.key?.trim()];
  if (key === undefined) return;
  const places = [
    envKeyForCustomProvider(name, baseUrl),
    hostDerivedEnvKeyForUrl(baseUrl),
    !key && customProviderEnvKey(name),
  ];
  // The set drops a variable that was derived twice. The writes run one by one, and the first
  // refusal ends the loop.
  for (const variable of new Set(places)) await storeKey(variable, key, profile);
}

/**
 * Without a variable this does nothing, so callers may pass on a name that couldn't be derived.
 */
async function storeKey(variable: string | false | undefined, key: string, profile: string): Promise<void> {
  if (variable && !(await window.ostrelAPI.setEnv(variable, key, profile))) throw new Error('key-not-saved');
}

type NewWindow = number | null | undefined;

async function updateFields(row: ListedModel, fields: Partial<Fields>, contextLength: NewWindow, profile: string) {
  if (!(await window.ostrelAPI.updateModel(row.id, fields, contextLength, profile))) throw new Error('model-gone');
}

async function updateRow(row: ListedModel, fields: Fields, contextLength: NewWindow, profile: string) {
  // Judged by the row as it was, since its new fields may no longer match the active route.
  const wasDefault = await isDefaultRow(row, profile);
  await updateFields(row, fields, contextLength, profile);
  const { provider, model, baseUrl, supportsVision } = fields;
  // A new name or window alone doesn't touch the default. A vision setting that was never saved
  // counts as null, the same as auto.
  const runsAsBefore =
    provider === row.provider &&
    model === row.model &&
    isSameEndpoint(baseUrl, row.baseUrl) &&
    supportsVision === (row.supportsVision ?? null);
  if (!wasDefault || runsAsBefore) return;
  // The managed endpoint belongs to the former provider and must not become the address of another
  // one.
  const managedEndpoint = provider === row.provider ? row.managedEndpoint : undefined;
  await moveDefault({ provider, model, baseUrl: routeAddressOf({ provider, baseUrl, managedEndpoint }) }, profile);
}

async function addRow(fields: Fields, contextLength: number | null, profile: string): Promise<string> {
  const api = window.ostrelAPI;
  const { name, provider, model, baseUrl, supportsVision } = fields;
  // Here no window is undefined, whereas updateModel is given null to clear one.
  const tokens = contextLength ?? undefined;
  const saved = await api.addModel(name, provider, model, baseUrl, tokens, undefined, profile, supportsVision);
  try {
    // Without the cloud a profile begins with no model at all.
    if ((await api.checkInstall()).distribution === 'offline')
      await api.setModelConfig(provider, model, routeAddressOf(fields), profile, undefined, true);
  } catch {
    console.warn('[offline-model] conditional default was not applied'); // The row is saved all the same.
  }
  return saved.name;
}
