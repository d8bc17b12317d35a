/*
 * Runs an install once without consent. If the reply is a failure that lists plugins, it shows
 * them in a question and, on a yes, runs the install again with that list.
 */
import type { BundleInstallResult } from '../../shared/skills/outcomes.ts';
import { t } from '../i18n/index.ts';
import type { useConfirm } from '../ui/index.ts';

/** Installs; when that would bring plugins, only after the user has agreed to them. Undefined when they have not. */
export async function installAskingForPlugins(
  install: (agreed?: string[]) => Promise<BundleInstallResult>,
  confirm: ReturnType<typeof useConfirm>[0],
): Promise<BundleInstallResult | undefined> {
  const result = await install();
  // Only a missing list ends it here; an empty one is truthy and would still ask.
  if (result.success || !result.plugins) return result;
  const { plugins, values } = result;
  const isAgreed = await confirm({
    title: t('skills.pluginsTitle', undefined, { name: values?.name ?? '' }),
    text: (
      <>
        <p>{t('skills.pluginsText')}</p>
        <ul>
          {plugins.map((plugin) => (
            <li key={plugin} className="code">
              {plugin}
            </li>
          ))}
        </ul>
      </>
    ),
    confirmLabel: t('skills.pluginsInstall'),
    unasked: t('skills.pluginsUnasked', undefined, { name: values?.name ?? '' }),
  });
  // Hands over exactly the names that the question showed.
  return isAgreed ? install(plugins) : undefined;
}
