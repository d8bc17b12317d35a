import { useCallback, useId, useState } from 'react';
import { MCP_ENTRY_CHANGED, type RegistryItem } from '../../../shared/engine/registry.ts';
import { useI18n } from '../../i18n/index.ts';
import { Disclosure, Facts, LoadFailure, Skeleton } from '../../ui/index.ts';
import { useLoaded } from '../../use-loaded.ts';
import { type CatalogProps, InstallButton } from './engine-catalog.tsx';

async function readItems(again: boolean): Promise<RegistryItem[]> {
  const { error, mcps } = await window.ostrelAPI.fetchRegistry(again);
  if (error) throw new Error(error);
  return mcps;
}

/** The servers of the public registry. */
export function McpCatalog(props: CatalogProps) {
  const { t } = useI18n();
  const heading = useId();
  const { value: items, failure, reload } = useLoaded(readItems);
  return (
    <section aria-labelledby={heading}>
      <h2 id={heading}>{t('tools.mcpCatalogTitle')}</h2>
      {failure !== undefined ? (
        <LoadFailure onRetry={reload}>{t('tools.mcpCatalogLoadFailed')}</LoadFailure>
      ) : !items ? (
        <p className="soft" role="status">
          {t('tools.mcpCatalogLoading')}
        </p>
      ) : items.length === 0 ? (
        <p className="soft">{t('tools.mcpCatalogEmpty')}</p>
      ) : (
        <div className="list">
          {items.map((item) => (
            <Disclosure
              key={item.id}
              summary={
                <>
                  <strong>
                    <bdi>{item.name}</bdi>
                  </strong>
                  <span className="note soft" dir="auto">
                    {item.description}
                  </span>
                </>
              }
            >
              <Offer {...props} item={item} />
            </Disclosure>
          ))}
        </div>
      )}
    </section>
  );
}

/** A stranger's program: the button to install it stands below what it would run, and nowhere else. */
function Offer({ item, profile, list, onInstall }: CatalogProps & { item: RegistryItem }) {
  const { t } = useI18n();
  const { value, failure, reload } = useLoaded(
    useCallback(() => window.ostrelAPI.fetchRegistryDetail('mcps', item), [item]),
  );
  const [failed, setFailed] = useState(false);
  if (!value && failure === undefined) return <Skeleton rows={2} />;
  const rows = value?.rows ?? [];
  if (!rows.some(({ label }) => label === 'Command' || label === 'URL'))
    return <LoadFailure onRetry={reload}>{t('tools.mcpCatalogLoadFailed')}</LoadFailure>;

  async function install() {
    setFailed(false);
    const selection = { id: item.id, digest: value?.digest };
    async function send(scope: string) {
      const result = await window.ostrelAPI.installRegistryItem('mcps', selection, profile, scope);
      if (result.error === MCP_ENTRY_CHANGED) void reload();
      return result;
    }
    setFailed(Boolean(await onInstall({ name: item.id, send })));
  }

  return (
    <>
      <Facts
        facts={rows.map(({ label, value, mono, chips }) => [
          t(`tools.registryRows.${label}`, { defaultValue: label }),
          <bdi key={label} className={mono || chips ? 'code' : undefined}>
            {value ?? chips?.join(', ')}
          </bdi>,
        ])}
      />
      <div className="ends">
        <span className="fill note soft">{t(failed ? 'tools.mcpInstallFailed' : 'tools.mcpStrangersProgram')}</span>
        <InstallButton name={item.id} list={list} onClick={install} />
      </div>
    </>
  );
}
