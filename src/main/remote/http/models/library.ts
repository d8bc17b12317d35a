/*
 * Reads and changes the model library that an engine keeps, over its REST routes. Reading tells an
 * engine without a library from one whose library is empty: the first gives undefined and lets the
 * caller turn to the model options, the second gives an empty list. Adding and updating first
 * check that the service takes changes, then send only the fields that an engine keeps.
 */
import type { SavedModel, SavedModelFields } from '../../../../shared/models/saved-model.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import { RemoteError, RemoteRequestError } from '../../failure.ts';
import { type RemoteRequestConfig, remoteRestService } from '../address.ts';
import { type RemoteRequestOptions, remoteRequestJson } from '../request.ts';
import type { Fields } from '../values.ts';
import { keptElsewhere, modelsFromRemoteOptions, normalizeRemoteSavedModel } from './rows.ts';

const REMOTE_MODEL_LIBRARY_TIMEOUT_MS = 20_000;
const REMOTE_MODEL_OPTIONS_TIMEOUT_MS = 60_000;

function askLibrary(config: RemoteRequestConfig, id?: string, options?: RemoteRequestOptions): Promise<unknown> {
  // The id is encoded because made-up ids can hold a slash: `remote:library:p:3:a/m` ends in
  // `a%2Fm` and stays one path segment.
  const path = `/api/model/library${id === undefined ? '' : `/${encodeURIComponent(id)}`}`;
  // The timeout stands after the spread, so it wins over one in `options`.
  return remoteRequestJson(config, path, { ...options, timeoutMs: REMOTE_MODEL_LIBRARY_TIMEOUT_MS });
}

export const readModelOptions = async (config: RemoteRequestConfig): Promise<Fields> =>
  fieldsOf(await remoteRequestJson(config, '/api/model/options', { timeoutMs: REMOTE_MODEL_OPTIONS_TIMEOUT_MS }));

/**
 * Must run before the request, so that a refusal leaves the engine untouched.
 */
export function assertModelMutationSupported(config: RemoteRequestConfig): void {
  if (remoteRestService(config) === 'api-server') throw new RemoteError('model-changes-unsupported');
}

/** The default first. Nothing from an engine that has no library, as stock engines don't. */
export async function remoteModelLibraryRows(config: RemoteRequestConfig): Promise<SavedModel[] | undefined> {
  const reply = await askLibrary(config).catch((error) => {
    // A refused key or a lost line says nothing about the route.
    if (error instanceof RemoteError && ['rejected', 'not-an-engine'].includes(error.code)) return undefined;
    throw error;
  });
  // Both a bare list and an object with `models` are understood; any other reply counts as no
  // library.
  const rows = Array.isArray(reply) ? reply : fieldsOf(reply).models;
  // Rows are numbered before the unreadable ones are dropped, so a made-up id keeps the row's
  // place in the reply.
  return Array.isArray(rows) ? rows.map(normalizeRemoteSavedModel).filter((row) => row !== undefined) : undefined;
}

export async function remoteListModels(config: RemoteRequestConfig): Promise<SavedModel[]> {
  // An empty library stays empty here; only undefined costs the second request.
  return (await remoteModelLibraryRows(config)) ?? modelsFromRemoteOptions(await readModelOptions(config));
}

/** The options say nothing about images, so without a library nothing is known of any model. */
export async function remoteVisionModelLibrary(config: RemoteRequestConfig): Promise<SavedModel[]> {
  return (await remoteModelLibraryRows(config)) ?? [];
}

export async function remoteAddModel(config: RemoteRequestConfig, row: SavedModelFields): Promise<SavedModel> {
  assertModelMutationSupported(config);
  const reply = await askLibrary(config, undefined, { method: 'POST', body: keptElsewhere(row) });
  // The index matters only for the made-up id of a reply that brings none.
  const stored = normalizeRemoteSavedModel(reply, 0);
  if (!stored) throw new RemoteError('model-row-invalid');
  return stored;
}

export async function remoteUpdateModel(config: RemoteRequestConfig, id: string, changes: SavedModelFields) {
  assertModelMutationSupported(config);
  // Only a literal `ok: true` counts. Unlike at removal, a 404 is thrown to the caller.
  return fieldsOf(await askLibrary(config, id, { method: 'PATCH', body: keptElsewhere(changes) })).ok === true;
}

/** False when there was no such row. */
export async function remoteRemoveModel(config: RemoteRequestConfig, id: string): Promise<boolean> {
  try {
    return fieldsOf(await askLibrary(config, id, { method: 'DELETE' })).ok === true;
  } catch (error) {
    // The status alone decides, and every other failure goes on to the caller.
    if (error instanceof RemoteRequestError && error.statusCode === 404) return false;
    throw error;
  }
}
