import { existsSync } from 'node:fs';
import { textWhenFree } from '../../platform/files/index.ts';
import {
  isSameEndpoint,
  type ModelRoute,
  normalizeLibraryApiModeField,
  normalizeModelBaseUrl,
} from '../../shared/models/model-route.ts';
import type { ContextWindowAccount, SavedModel } from '../../shared/models/saved-model.ts';
import { isRecord, textOf } from '../../shared/record.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { changeSharedFile, parseJson, setAside } from '../shared-files/index.ts';

/** The saved models in file order, duplicates included. A file that can't be read holds none. */
export function readStoredModels(): SavedModel[] {
  try {
    return (parseRows(textWhenFree(enginePaths.SAVED_MODELS)) ?? []).flatMap((row) => normalizeSavedModel(row) ?? []);
  } catch {
    // No library yet, or one that nobody can open: the pickers then show what the profile itself has.
    return [];
  }
}

/** Nothing for a text that isn't a JSON list. */
function parseRows(text?: string): unknown[] | undefined {
  const stored = parseJson(text);
  return Array.isArray(stored) ? stored : undefined;
}

/** The saved models without duplicates; with them for whoever is to write them back. */
export function readModels({ preserveDuplicates = false } = {}): SavedModel[] {
  const rows = readStoredModels();
  return preserveDuplicates ? rows : dedupeSavedModels(rows);
}

export const libraryExists = () => existsSync(enginePaths.SAVED_MODELS);

/** The rows with the first one of that id replaced. */
export function withRow(rows: SavedModel[], row: SavedModel): SavedModel[] {
  const index = rows.findIndex(({ id }) => id === row.id);
  return index < 0 ? rows : rows.with(index, row);
}

/**
 * Changes the library as it stands in the file now; `change` gets the rows with duplicates. A file that can't be opened
 * is left alone and the call throws. One that holds no list is kept beside the new one, and rows that this version
 * can't read go back as they were, behind the others.
 */
export function changeModels(change: (rows: SavedModel[]) => readonly SavedModel[]): void {
  const file = enginePaths.SAVED_MODELS;
  changeSharedFile(file, (text) => {
    const stored = parseRows(text);
    if (!stored && text?.trim()) console.warn('[models] the library can not be read; kept as', setAside(file, text));
    const rows = (stored ?? []).map((row) => ({ row, model: normalizeSavedModel(row) }));
    const readable = rows.flatMap(({ model }) => model ?? []);
    const others = rows.filter(({ model }) => !model).map(({ row }) => row);
    return JSON.stringify([...change(readable), ...others], null, 2);
  });
}

/** The saved model that a route was chosen from; among several the one with the route's endpoint, else the first. */
export function resolveLibraryModelEntry(provider: string, model: string, baseUrl: string): SavedModel | undefined {
  const rows = readModels().filter((row) => row.provider === provider && row.model === model);
  return rows.find((row) => isSameEndpoint(row.baseUrl, baseUrl)) ?? rows[0];
}

/** Keeps the first row of each route, whatever the others are called. */
export function dedupeSavedModels<Row extends SavedModel>(rows: Row[]): Row[] {
  const seen = new Set<string>();
  return rows.filter((row) => {
    const identity = libraryIdentity(row);
    return !seen.has(identity) && seen.add(identity);
  });
}

/** Two rows with the same text are the same route. An absent API mode is another one than an empty. */
export function libraryIdentity({ provider, model, baseUrl, apiMode }: ModelRoute): string {
  return JSON.stringify([provider.trim().toLowerCase(), model.trim(), normalizeModelBaseUrl(baseUrl), apiMode ?? null]);
}

/** Null for a row that no engine could use. Fields that this version doesn't know stay as they are. */
export function normalizeSavedModel(stored: unknown): SavedModel | null {
  if (!isRecord(stored)) return null;
  const { apiMode, contextLength, linkedContextAccount: _, contextWindowAccounts, managedEndpoint, ...rest } = stored;
  if (typeof rest.provider !== 'string' || typeof rest.model !== 'string') return null;
  let mode: ReturnType<typeof normalizeLibraryApiModeField>;
  try {
    mode = normalizeLibraryApiModeField(apiMode);
  } catch {
    // Guessing another API mode would send the key in a form that its endpoint doesn't expect.
    return null;
  }
  const length = normalizeContextLength(contextLength);
  const endpoint = textOf(managedEndpoint).trim();
  return {
    ...rest,
    baseUrl: textOf(rest.baseUrl),
    ...(mode.present && { apiMode: mode.value }),
    ...(length && { contextLength: length }),
    ...(endpoint && { managedEndpoint: endpoint }),
    ...(Array.isArray(contextWindowAccounts) && { contextWindowAccounts: contextWindowAccounts.filter(isAccount) }),
  } as SavedModel;
}

/** A positive whole number of tokens, also out of texts like "8192"; else undefined. */
export function normalizeContextLength(value: unknown): number | undefined {
  const length = typeof value === 'number' ? Math.floor(value) : Number.parseInt(textOf(value), 10);
  return Number.isSafeInteger(length) && length > 0 ? length : undefined;
}

function isAccount(value: unknown): value is ContextWindowAccount {
  const account = value as Partial<ContextWindowAccount> | null;
  return [account?.profile, account?.provider, account?.apiMode].every((field) => typeof field === 'string');
}
