import type { ModelRoute } from '../../shared/models/model-route.ts';
import { envKeyForCustomProvider, personalCredentialSlot, providerNameKey } from '../../shared/models/provider-keys.ts';
import type { ListedModel } from '../../shared/models/saved-model.ts';
import { isCustomProvider, type RouteEditor } from '../providers/index.ts';
import { isRowOf } from './library/rows.ts';

/** Where a key is entered. A chat may run on another model than the default, whose field must not get that key. */
export async function findKeyField(
  { route, variable }: { route?: ModelRoute; variable?: string },
  editor: RouteEditor,
): Promise<'route-editor' | 'vendor-cards' | ListedModel> {
  await editor.load();
  const { active } = editor.state.get();
  const isOfDefault = variable
    ? [variable, personalCredentialSlot(variable)].includes(editor.keyVariable())
    : !route || isRowOf({ ...route, model: active.model }, active);
  if (isOfDefault) return 'route-editor';
  const rows = await window.ostrelAPI.listModels(editor.profile).catch(() => []); // Then no row is known.
  const isMeant = (row: ListedModel) => (variable ? variableOf(row) === variable : route && isRowOf(row, route));
  return rows.find((row) => isMeant(row) && isCustomProvider(row.provider) && !row.boxReadOnly) ?? 'vendor-cards';
}

const variableOf = ({ keyVariable, provider, baseUrl }: ListedModel): string =>
  keyVariable ?? envKeyForCustomProvider(providerNameKey(provider), baseUrl);
