import { explicitManagedProviderSlot } from '../../../shared/models/managed-route.ts';
import { useI18n } from '../../i18n/index.ts';
import { type RouteEditor, SUPPORTED_PROVIDER_IDS, vendorKeyVariable } from '../../providers/index.ts';
import { useStore } from '../../store.ts';
import { Button } from '../../ui/index.ts';
import { showRouteEditor } from './route-section.tsx';

/** Says that the account pays for the default model, though the user has a key for a vendor that the account offers too. */
export function UnusedKey({ editor, variable }: { editor: RouteEditor; variable: string }) {
  const { t } = useI18n();
  const { active } = useStore(editor.state);
  const key = useStore(editor.keys.values, (all) => all[variable]?.trim());
  const provider = [...SUPPORTED_PROVIDER_IDS].find(
    (id) => explicitManagedProviderSlot(id) && vendorKeyVariable(id, editor.local) === variable,
  );
  if (!key || !provider || !active.managed) return null;

  /** The model's name may be another one at the vendor, so the user sees the route before it is saved. */
  const choose = () => {
    showRouteEditor(editor);
    editor.choose(provider);
  };
  return (
    <div className="ends">
      <p className="soft fill" role="status">
        {t('providers.unusedKey.accountPays', { model: active.model })}
      </p>
      <Button size="small" onClick={choose}>
        {t('providers.unusedKey.use')}
      </Button>
    </div>
  );
}
