/*
 * Adds, changes and removes saved models. An edit reads the stored rows, builds the new row from a
 * copy through one table of field readers, settles whether its server may get a general key, and
 * then writes. Edits that touch the route or the context length go through
 * writeModelsWithContextWindow, which takes the profile along; the others change the library
 * alone. Rows of a box are refused before anything else happens.
 */
import { randomUUID } from 'node:crypto';
import { type CheckedRoute, normalizeLibraryApiModeField } from '../../shared/models/model-route.ts';
import type { SavedModel, SavedModelFields } from '../../shared/models/saved-model.ts';
import { ifText } from '../../shared/record.ts';
import { getsOwnKeyOnly, isGivenKey } from '../engine-files/index.ts';
import { refusedChange } from '../shared-files/index.ts';
import { listBoxModels } from './box-rows.ts';
import { writeModelsWithContextWindow } from './context-windows/write.ts';
import { changeModels, libraryIdentity, normalizeContextLength, readStoredModels, withRow } from './library.ts';
import { ensureLibrary } from './seeding.ts';

type EditedFields = SavedModelFields & { contextLength?: number | string | null };
type NewModel = EditedFields & CheckedRoute & { name: string; keyless?: true };

/**
 * A change in one of these makes the row another route. They are compared as they stand, so
 * "OpenAI" to "openai" counts as a change here although libraryIdentity sees the same route.
 */
const ROUTE_FIELDS = ['provider', 'model', 'baseUrl', 'apiMode'] as const;

/** What each given field makes of a row's: null takes it away, and undefined leaves it as it is. */
const READ_FIELD: { [Name in keyof Required<EditedFields>]: (given: unknown) => SavedModel[Name] | null | undefined } =
  {
    name: ifText,
    provider: ifText,
    model: ifText,
    baseUrl: ifText,
    // Throws for a mode it doesn't know, which ends the edit before anything is written.
    apiMode: (mode) => normalizeLibraryApiModeField(mode).value,
    // "8192" becomes 8192. A length that is given but unusable, such as -5, becomes null and so
    // removes the stored one.
    contextLength: (length) => (length === undefined ? undefined : (normalizeContextLength(length) ?? null)),
    supportsVision: (flag) => (flag === undefined || typeof flag === 'boolean' ? flag : null),
  };

/**
 * Goes through the table and not through `fields`, so a `keyless` among them is ignored here;
 * addModel sees to it. The row passed in stays untouched, which lets the callers compare old and
 * new.
 */
function withFields(row: SavedModel, fields: EditedFields): SavedModel {
  const next: Record<string, unknown> = { ...row };
  for (const [name, read] of Object.entries(READ_FIELD)) {
    const value = read(fields[name as keyof EditedFields]);
    if (value === null) delete next[name];
    else if (value !== undefined) next[name] = value;
  }
  return next as SavedModel;
}

/** Whether the row's server gets its own key or none in every profile. One that was saved earlier goes on as it was. */
function isKeyless(row: SavedModel, profile: string): boolean {
  // Saved rows of the same provider decide first, and one keyless row among them is enough. The
  // profile's key is asked about only when there are none.
  const beside = readStoredModels().filter(({ provider }) => provider === row.provider);
  const isKept = beside.length > 0 ? beside.some(({ keyless }) => keyless) : isGivenKey(row, profile);
  return isKept || getsOwnKeyOnly(row, profile);
}

/** Saves a route. One that is saved already keeps all but its vision flag. `profile` is whose window it fills first. */
export function addModel(asked: NewModel, profile: string): SavedModel {
  const { name, provider, model, supportsVision } = asked;
  // The empty address stands for a route that is asked for without one; withFields overwrites it
  // otherwise.
  const unsaved: SavedModel = { id: randomUUID(), name, provider, model, baseUrl: '', createdAt: Date.now() };
  const added = withFields(unsaved, asked);
  // Has to run before isKeyless and the search for the same route, since both read the stored
  // rows.
  ensureLibrary();
  if (asked.keyless || isKeyless(added, profile)) added.keyless = true;
  const present = readStoredModels().find((row) => libraryIdentity(row) === libraryIdentity(added));
  if (!present) {
    writeModelsWithContextWindow((rows) => [...rows, added], { next: added, profile });
    return added;
  }
  // Built from the stored row, so a name or context length in the request has no effect. The
  // keyless mark can be gained here but not lost.
  const next = { ...withFields(present, { supportsVision }), ...(added.keyless && { keyless: true as const }) };
  if (next.supportsVision === present.supportsVision && next.keyless === present.keyless) return present;
  writeModelsWithContextWindow((rows) => withRow(rows, next), { next, profile });
  return next;
}

/** False when there is no such row. */
export function updateModel(id: string, fields: EditedFields, profile: string): boolean {
  refuseBoxRow(id, profile);
  const previous = readStoredModels().find((row) => row.id === id);
  if (!previous) return false;

  const next = withFields(previous, fields);
  const isRerouted = ROUTE_FIELDS.some((name) => next[name] !== previous[name]);
  if (isRerouted) {
    // These were meant for the old route only.
    delete next.managedEndpoint;
    delete next.contextWindowAccounts;
    delete next.keyless;
  }
  // Also brings the mark back after a reroute that kept the provider: the stored rows still
  // include this one as it was, with its mark.
  if (isKeyless(next, profile)) next.keyless = true;
  const change = (rows: SavedModel[]) => withRow(rows, next);
  // A null length counts as given and takes this way too, because the configuration has to lose it
  // as well. A mere renaming leaves the configuration alone.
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
  // A `previous` without a `next` tells the writer that the row's context window has to go as
  // well.
  writeModelsWithContextWindow((rows) => rows.filter((row) => row.id !== id), { previous, profile });
  return true;
}

function refuseBoxRow(id: string, profile: string): void {
  // The prefix is checked first so that ordinary ids don't cost a listing of the box's models.
  if (id.startsWith('intranet:') && listBoxModels(profile).some((row) => row.id === id)) {
    throw refusedChange('managedReadOnly');
  }
}
