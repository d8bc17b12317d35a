import type { ModelRoute } from '../../shared/models/model-route.ts';
import { personalCredentialSlot } from '../../shared/models/provider-keys.ts';
import type { ListedModel } from '../../shared/models/saved-model.ts';
import { isCustomProvider, type RouteEditor } from '../providers/index.ts';
import { isRowOf } from './library/rows.ts';

/** Where a key is entered. A chat may run on another model than the default, whose field must not get that key. */
export async function findKeyField(
  { route, variable }: { route?: ModelRoute; variable?: string },
  editor: RouteEditor,
): Promise<'route-editor' | 'vendor-cards' | ListedModel> {
  await editor.load();
  if (variable) {
    return [variable, personalCredentialSlot(variable)].includes(editor.keyVariable())
      ? 'route-editor'
      : 'vendor-cards';
  }
  const { active } = editor.state.get();
  if (!route || isRowOf({ ...route, model: active.model }, active)) return 'route-editor';
  const rows = await window.ostrelAPI.listModels(editor.profile).catch(() => []); // Then no row is known.
  return (
    rows.find((row) => isRowOf(row, route) && isCustomProvider(row.provider) && !row.boxReadOnly) ?? 'vendor-cards'
  );
}
