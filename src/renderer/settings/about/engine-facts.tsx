/*
 * Lists the engine's version, Python, SDK and home folder from the about store, with a skeleton in
 * place of what is still being read.
 */
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Facts } from '../../ui/index.ts';
import { useSettings } from '../settings-data.ts';
import { parseEngineVersion } from './engine-version.ts';

/** `unconfirmed`: the engine on this machine bears no stamp. */
export function EngineFacts({ unconfirmed = false }) {
  const { t } = useI18n();
  const { ostrelVersion, engineRef, ostrelHome } = useStore(useSettings().about);
  const loading = ostrelVersion === undefined;
  // From "Python: 3.11.4" this takes 3.11.4. Python and SDK fall back to a dash, the version to
  // "not detected" below.
  const { version, python = '—', sdk = '—' } = parseEngineVersion(ostrelVersion ?? '');
  const shown = (value: string | undefined, awaited: boolean) =>
    awaited ? <span className="skeleton" /> : value && <span className="code">{value}</span>;
  // The stamp goes before the version and doesn't wait for it: once it is there, it shows while
  // the version is still loading.
  const engine = unconfirmed
    ? t('settings.engineVersionUnconfirmed')
    : shown(engineRef || (version && `v${version}`), loading && !engineRef) || t('settings.notDetected');
  return (
    <Facts
      facts={[
        [t('common.engine'), engine],
        [t('settingsPanes.python'), shown(python, loading)],
        [t('settingsPanes.sdk'), shown(sdk, loading)],
        [t('common.home'), shown(ostrelHome, ostrelHome === undefined)],
      ]}
    />
  );
}
