/*
 * Turns unknown JSON into a typed catalog. `parseCatalog` takes the service's answer as well as
 * snapshots read back from the cache file, and hands each row to `parseRow`, which trims the
 * texts, copies the known fields and answers nothing for a row it can't accept.
 */
import type { ModelRoute } from '../../../shared/models/model-route.ts';
import { isRecord, textOf } from '../../../shared/record.ts';

/** A model that the relay serves, or has served. */
export interface CatalogModel extends ModelRoute {
  name: string;
  /** Empty for the relay. */
  baseUrl: string;
  health?: 'outage' | 'available';
  healthMessage?: string;
  supportsVision?: boolean;
  badge?: string;
  description?: string;
  promotionText?: string;
  disabled?: true;
  retired?: true;
  isDefault?: boolean;
}

export interface Catalog {
  version: string;
  models: CatalogModel[];
}

const HEALTH_MESSAGE_LENGTH = 120;
const PROMOTION = ['badge', 'description', 'promotionText'] as const;
const SWITCHES = ['disabled', 'retired', 'supportsVision', 'isDefault'] as const;

const trimmed = (value: unknown) => textOf(value).trim();

/** All or nothing: a catalog with a row missing would withdraw that model from everybody. */
export function parseCatalog(document: unknown): Catalog | undefined {
  if (!isRecord(document) || !trimmed(document.version) || !Array.isArray(document.models)) return undefined;
  const models = document.models.map(parseRow);
  // An empty list passes `every`, so a catalog without models is sound and differs from having
  // none.
  return models.every((row) => row !== undefined) ? { version: String(document.version), models } : undefined;
}

function parseRow(given: unknown): CatalogModel | undefined {
  if (!isRecord(given)) return undefined;
  // An absent field passes, but null does not: its type is 'object'.
  const areOfType = (names: readonly string[], type: string) =>
    names.every((name) => given[name] === undefined || typeof given[name] === type);
  if (!areOfType(['baseUrl', ...PROMOTION], 'string') || !areOfType(SWITCHES, 'boolean')) return undefined;

  const row: CatalogModel = {
    name: trimmed(given.name),
    provider: trimmed(given.provider),
    model: trimmed(given.model),
    baseUrl: trimmed(given.baseUrl),
  };
  if (!row.name || !row.provider || !row.model) return undefined;

  if (given.health === 'outage' || given.health === 'available') row.health = given.health;
  // Spreading splits by code point, so 200 emoji of two UTF-16 units each become 120 whole ones.
  // Slicing the string itself would count units and could halve one.
  const message = [...trimmed(given.healthMessage)].slice(0, HEALTH_MESSAGE_LENGTH).join('');
  if (row.health === 'outage' && message) row.healthMessage = message;
  for (const name of PROMOTION) if (trimmed(given[name])) row[name] = trimmed(given[name]);
  for (const name of ['disabled', 'retired'] as const) if (given[name]) row[name] = true;
  // A given false is kept here, while for the two switches above it is the same as an absent
  // field.
  for (const name of ['supportsVision', 'isDefault'] as const) if (name in given) row[name] = given[name] === true;
  return row;
}
