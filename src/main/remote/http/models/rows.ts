/** A remote engine's models as saved models: from its library, or from the options that every engine has. */
import { type ApiModeField, normalizeLibraryApiModeField } from '../../../../shared/models/model-route.ts';
import type { AllSavedModelFields, SavedModel, SavedModelFields } from '../../../../shared/models/saved-model.ts';
import { fieldsOf, listOf } from '../../../../shared/record.ts';
import { dedupeSavedModels } from '../../../model-library/index.ts';
import { type Fields, firstNumber, trimmed } from '../values.ts';

/** Throws for a mode that no engine knows, and when the two spellings of the field disagree. */
export function remoteLibraryApiModeField(row: Fields): ApiModeField {
  const [first, second] = [row.apiMode, row.api_mode].map(normalizeLibraryApiModeField).filter((it) => it.present);
  if (first && second && first.value !== second.value) throw new Error('conflicting-remote-library-api-mode');
  return first ?? { present: false };
}

/** Which fields an engine elsewhere keeps when it is given them. */
const KEPT = {
  name: true,
  provider: true,
  model: true,
  baseUrl: true,
  apiMode: true,
  supportsVision: false,
} satisfies Record<keyof SavedModelFields, boolean>;

/** What of these fields an engine elsewhere is given: the texts that it keeps. */
export function keptElsewhere(fields: SavedModelFields): Partial<Record<keyof SavedModelFields, string>> {
  const given = { ...fields, apiMode: normalizeLibraryApiModeField(fields.apiMode).value };
  return Object.fromEntries(
    Object.entries(given).filter(([name, value]) => KEPT[name as keyof typeof KEPT] && typeof value === 'string'),
  );
}

/** Nothing for a row that names no route. */
export function normalizeRemoteSavedModel(raw: unknown, index: number): SavedModel | undefined {
  const row = fieldsOf(raw);
  const [provider, model] = [trimmed(row.provider), trimmed(row.model)];
  if (!provider || !model) return undefined;
  const supportsVision = row.supportsVision ?? row.supports_vision;
  try {
    const fields = {
      name: trimmed(row.name) || model.split('/').at(-1) || provider,
      provider,
      model,
      baseUrl: trimmed(row.baseUrl, row.base_url),
      // The library's routes write an empty mode for none, and a chat would insist on that one.
      apiMode: remoteLibraryApiModeField(row).value || undefined,
      supportsVision: typeof supportsVision === 'boolean' ? supportsVision : undefined,
    } satisfies AllSavedModelFields;
    return {
      id: trimmed(row.id) || `remote:library:${provider}:${index}:${model}`,
      ...(Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as typeof fields),
      createdAt: firstNumber(row.createdAt) ?? 0,
    };
  } catch {
    return undefined; // With an API mode that can't be read it would be another route.
  }
}

const providerOf = (entry: Fields) => ({
  provider: trimmed(entry.slug, entry.provider),
  baseUrl: trimmed(entry.api_url, entry.base_url, entry.baseUrl),
});

/** The provider of the engine's default model, and its endpoint. */
export function currentProviderRow(options: Fields): { provider: string; baseUrl: string } {
  const entries = listOf(options.providers).map(fieldsOf);
  const named = trimmed(options.provider);
  const entry =
    entries.find((it) => it.is_current === true) ??
    entries.find((it) => providerOf(it).provider.toLowerCase() === named.toLowerCase());
  const { provider, baseUrl } = providerOf(entry ?? {});
  // The default may have another endpoint than its provider's usual one.
  return { provider: provider || named, baseUrl: trimmed(options.base_url) || baseUrl };
}

/** Engines also list the providers that they have no key for. */
const shouldIncludeRemoteOptionProvider = (entry: Fields): boolean =>
  entry.is_current === true || entry.authenticated !== false;

/** The default first. */
export function modelsFromRemoteOptions(reply: unknown): SavedModel[] {
  const options = fieldsOf(reply);
  const route = trimmed(options.provider) ? { ...currentProviderRow(options), model: options.model } : undefined;
  const current = normalizeRemoteSavedModel(route, -1);
  const offered = listOf(options.providers)
    .map(fieldsOf)
    .filter(shouldIncludeRemoteOptionProvider)
    .flatMap((entry) =>
      listOf(entry.models).map((model, index) => normalizeRemoteSavedModel({ ...providerOf(entry), model }, index)),
    );
  const rows = dedupeSavedModels([current, ...offered].filter((row) => row !== undefined));
  // With its API mode, as the default is read: the picker knows the chat's row by it.
  const inItsMode = normalizeRemoteSavedModel({ ...route, apiMode: options.apiMode, api_mode: options.api_mode }, -1);
  return rows.map((row) => (row === current && inItsMode) || row);
}
