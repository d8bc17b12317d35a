import { randomUUID } from 'node:crypto';
import {
  type CheckedRoute,
  isSameEndpoint,
  normalizeLibraryApiModeField,
  normalizeOptionalModelApiMode,
} from '../../shared/models/model-route.ts';
import type { SavedModel, SavedModelFields } from '../../shared/models/saved-model.ts';
import { refusedChange } from '../shared-files/index.ts';
import { listBoxModels } from './box-rows.ts';
import { writeModelsWithContextWindow } from './context-windows/write.ts';
import { changeModels, libraryIdentity, normalizeContextLength, readStoredModels, withRow } from './library.ts';
import { ensureLibrary } from './seeding.ts';

interface NewModel extends CheckedRoute {
  name: string;
  contextLength?: number | null;
  supportsVision?: boolean | null;
  keyless?: true;
}

const ROUTE_FIELDS = ['provider', 'model', 'baseUrl', 'apiMode'] as const;

/** Saves a route. One that is saved already keeps all but its vision flag. `profile` is whose window it fills first. */
export function addModel(asked: NewModel, profile: string): SavedModel {
  const { name, provider, model, supportsVision } = asked;
  const apiMode = normalizeOptionalModelApiMode(asked.apiMode);
  const contextLength = normalizeContextLength(asked.contextLength);
  ensureLibrary();
  const saved = readStoredModels();
  const added: SavedModel = {
    id: randomUUID(),
    name,
    provider,
    model,
    baseUrl: asked.baseUrl || '',
    ...(apiMode !== undefined && { apiMode }),
    ...(contextLength && { contextLength }),
    ...(typeof supportsVision === 'boolean' && { supportsVision }),
    ...((asked.keyless || isAtStrangers(asked, saved)) && { keyless: true }),
    createdAt: Date.now(),
  };
  const present = saved.find((row) => libraryIdentity(row) === libraryIdentity(added));
  if (!present) {
    writeModelsWithContextWindow((rows) => [...rows, added], { next: added, profile });
    return added;
  }
  if (supportsVision === undefined || (supportsVision ?? undefined) === present.supportsVision) return present;
  const next = withVision(present, supportsVision);
  writeModelsWithContextWindow((rows) => withRow(rows, next), { next, profile });
  return next;
}

/** False when there is no such row. */
export function updateModel(
  id: string,
  fields: SavedModelFields & { contextLength?: number | string | null },
  profile: string,
): boolean {
  refuseBoxRow(id, profile);
  const saved = readStoredModels();
  const previous = saved.find((row) => row.id === id);
  if (!previous) return false;

  const next = withVision(previous, fields.supportsVision);
  for (const name of ['name', 'provider', 'model', 'baseUrl'] as const) {
    if (typeof fields[name] === 'string') next[name] = fields[name];
  }
  const apiMode = normalizeLibraryApiModeField(fields.apiMode);
  if (apiMode.present) next.apiMode = apiMode.value;
  if (fields.contextLength !== undefined) next.contextLength = normalizeContextLength(fields.contextLength);

  const isRerouted = ROUTE_FIELDS.some((name) => next[name] !== previous[name]);
  if (isRerouted) {
    // These were meant for the old route only.
    delete next.managedEndpoint;
    delete next.contextWindowAccounts;
    delete next.keyless;
    if (isAtStrangers(next, saved)) next.keyless = true;
  }
  const change = (rows: SavedModel[]) => withRow(rows, next);
  if (isRerouted || fields.contextLength !== undefined)
    writeModelsWithContextWindow(change, { next, previous, profile });
  else changeModels(change);
  return true;
}

/** False when there is no such row. */
export function removeModel(id: string, profile: string): boolean {
  refuseBoxRow(id, profile);
  const previous = readStoredModels().find((row) => row.id === id);
  if (!previous) return false;
  writeModelsWithContextWindow((rows) => rows.filter((row) => row.id !== id), { previous, profile });
  return true;
}

/** Another model of a server that gets no key but its own; it may outlast the one for which that was said. */
function isAtStrangers({ provider, baseUrl }: CheckedRoute, rows: readonly SavedModel[]): boolean {
  return rows.some((row) => row.keyless && row.provider === provider && isSameEndpoint(row.baseUrl, baseUrl));
}

function withVision(row: SavedModel, flag: boolean | null | undefined): SavedModel {
  const { supportsVision, ...rest } = row;
  const next = flag === undefined ? supportsVision : flag;
  return { ...rest, ...(typeof next === 'boolean' && { supportsVision: next }) } as SavedModel;
}

function refuseBoxRow(id: string, profile: string): void {
  if (id.startsWith('intranet:') && listBoxModels(profile).some((row) => row.id === id)) {
    throw refusedChange('managedReadOnly');
  }
}
