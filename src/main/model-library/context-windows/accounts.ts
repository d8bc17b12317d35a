/*
 * Finds the named accounts in a profile's config that could hold the context window of a model
 * saved under the bare `custom` provider, and links the row to the chosen one. An offer carries
 * digests of the config and the library. Binding takes the offer back, makes it anew from the
 * present files and goes on only if both digests and the profile agree.
 */
import { normalizeModelApiMode } from '../../../shared/models/model-route.ts';
import type { ContextAccountOffer, ContextAccountQuery, SavedModel } from '../../../shared/models/saved-model.ts';
import { contextLookupEndpoint, inspectContextAccounts, libraryContextEndpoint } from '../../engine-files/index.ts';
import { profileKey } from '../../profile-paths/index.ts';
import { digest } from '../../shared-files/index.ts';
import { readStoredModels, withRow } from '../library.ts';
import { contextAccountLinks, readContextAccountConfig, sameNamedAccount } from './links.ts';
import { libraryStamp, type Revision, writeModelsWithContextWindow } from './write.ts';

/** An offer, and the files that it was made from. It never leaves the main process whole. */
export interface ContextWindowAccountProof extends ContextAccountOffer {
  /**
   * In the form that `profileKey` gives, which the stored links use too.
   */
  profile: string;
  revision: Revision;
}

/** Which accounts could hold the window of a bare custom model; nothing when there is nothing to choose. */
export function getLegacyContextWindowAccount(
  query: ContextAccountQuery,
  profile: string,
): ContextWindowAccountProof | undefined {
  const rows = readStoredModels();
  const id = 'id' in query ? query.id : undefined;
  // With an id, the stored row serves as the route. Without one, the query brings the route, and
  // `isAsked` then accepts every row.
  const route = 'id' in query ? rows.find((row) => row.id === id) : query.route;
  if (route?.provider !== 'custom' || !route.baseUrl || !route.model) return undefined;

  const endpoint = contextLookupEndpoint(route.baseUrl);
  const isHere = (row: SavedModel) =>
    row.model === route.model && !row.boxReadOnly && !row.managedEndpoint && libraryContextEndpoint(row) === endpoint;
  const isAsked = (row: SavedModel) => id === undefined || row.id === id;
  const bare = rows.filter((row) => isHere(row) && row.provider === 'custom');
  // The row is later replaced by its id, so it must be the only bare one for this model and
  // endpoint, and its id must be unique. With two such rows nothing is editable, but menu
  // providers may still be found.
  const editable = bare.find(
    (row) => bare.length === 1 && isAsked(row) && rows.filter((it) => it.id === row.id).length === 1,
  );
  const filled = bare.filter((row) => row.contextLength && isAsked(row));
  const text = filled.length > 0 ? readContextAccountConfig(profile) : undefined;
  if (text === undefined) return undefined;

  const effective = contextAccountLinks(rows, text, profile);
  // `effective` keeps the order of `rows`, so the index found in one fits the other.
  const linked = editable && effective[rows.indexOf(editable)]?.linkedContextAccount;
  const mode = normalizeModelApiMode(route.apiMode);
  // For an id, the first row with a window will do. For a route, the API mode decides: a given
  // mode must equal the inspected one, and without it only a row that has no mode of its own
  // matches.
  const inspection = filled
    .map((row) => ({
      row,
      ...inspectContextAccounts(text, profile, { ...row, apiMode: row.apiMode || linked?.apiMode }),
    }))
    .find(({ row, apiMode }) => id !== undefined || (mode ? apiMode === mode : !row.apiMode));
  if (!inspection || (!inspection.shared && !linked)) return undefined;

  const named = effective.filter((row) => isHere(row) && row.provider !== 'custom');
  const compatible = inspection.choices.filter(({ apiMode }) => !mode || apiMode === mode);
  const inMenu = compatible.filter(({ provider, apiMode }) =>
    named.some((row) => row.provider === provider && (!row.apiMode || row.apiMode === apiMode)),
  );
  // An account that already has a row for this model and endpoint isn't offered:
  // `contextAccountLinks` would see that row as a rival and take the window from the linked one.
  const free = compatible.filter(({ provider }) => !named.some((row) => sameNamedAccount(row.provider, provider)));
  const rowId = editable?.contextLength ? editable.id : undefined;
  // A linked row gets no choices, so this offer can't bind it again, yet its menu providers are
  // still given.
  return {
    ...(rowId && { rowId }),
    choices: rowId && !linked ? free : [],
    menuProviders: inMenu.map(({ provider }) => provider),
    profile: profileKey(profile),
    revision: { config: digest(text), library: libraryStamp(rows) },
  };
}

/** Links the row to the account for this profile. False when anything has changed since the offer was made. */
export function bindLegacyContextWindowAccount(
  proof: ContextWindowAccountProof,
  provider: string,
  profile: string,
): boolean {
  const { rowId, revision } = proof;
  if (!rowId || !proof.choices.some((it) => it.provider === provider)) return false;
  const now = getLegacyContextWindowAccount({ id: rowId }, profile);
  const choice = now?.choices.find((it) => it.provider === provider);
  const previous = readStoredModels().find((row) => row.id === rowId);
  if (!now || !choice || !previous || now.profile !== proof.profile) return false;
  if (now.revision.config !== revision.config || now.revision.library !== revision.library) return false;

  // Links of other profiles stay. One of this profile is replaced, because `followLink` accepts no
  // more than one for each profile.
  const others = (previous.contextWindowAccounts ?? []).filter((link) => link.profile !== proof.profile);
  const link = { profile: proof.profile, provider, apiMode: choice.apiMode };
  const next = { ...previous, contextWindowAccounts: [...others, link] };
  // `binding` limits the write to this profile and has both digests compared once more. A change
  // that slips in after the checks above therefore throws and doesn't return false.
  writeModelsWithContextWindow((rows) => withRow(rows, next), { next, previous, profile, binding: revision });
  return true;
}
