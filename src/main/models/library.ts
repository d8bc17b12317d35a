import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { normalizeLibraryApiModeField, normalizeModelBaseUrl } from '../../shared/model-route.ts';
import type { ContextWindowAccount, SavedModel } from '../../shared/saved-model.ts';
import { enginePaths } from '../engine-files/index.ts';

export const modelsFile = () => join(enginePaths.OSTREL_HOME, 'models.json');

/** The saved models in file order, duplicates included. A file that can't be read holds none. */
export function readStoredModels(): SavedModel[] {
  try {
    const stored: unknown = JSON.parse(readFileSync(modelsFile(), 'utf8'));
    return Array.isArray(stored) ? stored.map(normalizeSavedModel).filter((row) => row !== null) : [];
  } catch {
    // No library yet, or one that nobody can read: the pickers then show what the profile itself has.
    return [];
  }
}

export function readModels({ preserveDuplicates = false } = {}): SavedModel[] {
  const rows = readStoredModels();
  return preserveDuplicates ? rows : dedupeSavedModels(rows);
}

/** Keeps the first row of each route, whatever the others are called. */
export function dedupeSavedModels(rows: SavedModel[]): SavedModel[] {
  const seen = new Set<string>();
  return rows.filter((row) => {
    const identity = libraryIdentity(row);
    return !seen.has(identity) && seen.add(identity);
  });
}

/** Two rows with the same text are the same route. An absent API mode is another one than an empty. */
export function libraryIdentity({ provider, model, baseUrl, apiMode }: Partial<SavedModel>): string {
  return JSON.stringify([
    (provider ?? '').trim().toLowerCase(),
    (model ?? '').trim(),
    normalizeModelBaseUrl(baseUrl),
    apiMode ?? null,
  ]);
}

/** Null for a row that no engine could use. Fields that this version doesn't know stay as they are. */
export function normalizeSavedModel(stored: unknown): SavedModel | null {
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return null;
  const {
    apiMode,
    contextLength,
    linkedContextAccount: _,
    contextWindowAccounts,
    managedEndpoint,
    ...rest
  } = stored as Record<string, unknown>;
  if (typeof rest.provider !== 'string' || typeof rest.model !== 'string') return null;
  let mode: ReturnType<typeof normalizeLibraryApiModeField>;
  try {
    mode = normalizeLibraryApiModeField(apiMode);
  } catch {
    // Guessing another API mode would send the key in a form that its endpoint doesn't expect.
    return null;
  }
  const length = normalizeContextLength(contextLength);
  const endpoint = typeof managedEndpoint === 'string' ? managedEndpoint.trim() : '';
  return {
    ...rest,
    baseUrl: typeof rest.baseUrl === 'string' ? rest.baseUrl : '',
    ...(mode.present && { apiMode: mode.value }),
    ...(length && { contextLength: length }),
    ...(endpoint && { managedEndpoint: endpoint }),
    ...(Array.isArray(contextWindowAccounts) && { contextWindowAccounts: contextWindowAccounts.filter(isAccount) }),
  } as SavedModel;
}

/** A positive whole number of tokens, also out of texts like "8192"; else undefined. */
export function normalizeContextLength(value: unknown): number | undefined {
  const length =
    typeof value === 'number' ? Math.floor(value) : Number.parseInt(typeof value === 'string' ? value : '', 10);
  return Number.isSafeInteger(length) && length > 0 ? length : undefined;
}

function isAccount(value: unknown): value is ContextWindowAccount {
  const account = value as Partial<ContextWindowAccount> | null;
  return [account?.profile, account?.provider, account?.apiMode].every((field) => typeof field === 'string');
}
