/*
 * Shows the public registry's servers that match the search, each in a fold that holds its details
 * and the button to install it. The list is read once for the catalog and filtered here, while the
 * details are fetched by each `Offer` for its own item. An installation sends the digest of the
 * details on display, and if the entry has changed since, the details are read again. The change
 * itself goes through `onInstall`, as in the engine's catalog.
 */
import { useCallback, useId, useState } from 'react';
import { MCP_ENTRY_CHANGED, type RegistryItem } from '../../../shared/engine/registry.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Disclosure, Facts, LoadFailure, Skeleton, useRowLimit } from '../../ui/index.ts';
import { useReading } from '../../use-reading.ts';
import { type CatalogProps, InstallButton } from './engine-catalog.tsx';

/**
 * Throws the error that came inside the answer, so that it ends up as `failure` and is not taken
 * for an empty registry. It stands outside the component and so keeps the same identity through
 * all renders.
 */
async function readItems(again: boolean): Promise<RegistryItem[]> {
  const { error, mcps } = await window.ostrelAPI.fetchRegistry(again);
  if (error) throw new Error(error);
  return mcps;
}

/** The servers of the public registry that match the page's search. */
export function McpCatalog({ search, ...props }: CatalogProps & { search: string }) {
  const { t } = useI18n();
  const heading = useId();
  const { value: all, failure, reload } = useReading(readItems);
  // Undefined while loading. An empty result has two meanings, which the text below tells apart by
  // `all`: nothing matches, or the registry itself is empty.
  const items = all?.filter(({ name, description }) =>
    `${name} ${description}`.toLowerCase().includes(search.trim().toLowerCase()),
  );
  // Caps how many matches are drawn; `more` stands below the rows. The count is that of the
  // matches, not of the whole registry.
  const [limit, more] = useRowLimit(items?.length ?? 0, search);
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
        <p className="soft">{t(all?.length ? 'tools.mcpNoResults' : 'tools.mcpCatalogEmpty')}</p>
      ) : (
        <div className="list">
          {items.slice(0, limit).map((item) => (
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
      {more}
    </section>
  );
}

/** A stranger's program: the button to install it stands below what it would run, and nowhere else. */
function Offer({ item, profile, list, onInstall }: CatalogProps & { item: RegistryItem }) {
  const { t } = useI18n();
  const { value, failure, reload } = useReading(
    useCallback(() => window.ostrelAPI.fetchRegistryDetail('mcps', item), [item]),
  );
  // Only whether it failed: this place shows a general sentence, and the exact reason stands in
  // the page's notice.
  const [failed, setFailed] = useState(false);
  if (!value && failure === undefined) return <Skeleton rows={2} />;
  // After a failed reading there may be no value. The empty rows then lead to the load failure
  // below.
  const { rows = [], keys = [] } = value ?? {};
  // Compares the labels as they arrive, before they are translated for display. A "Command" row
  // means that the server runs as a program on this machine.
  const runsHere = rows.some(({ label }) => label === 'Command');
  // With neither a command nor a URL the user could not see what would be installed, so a retry is
  // offered and no install button.
  if (!runsHere && !rows.some(({ label }) => label === 'URL'))
    return <LoadFailure onRetry={reload}>{t('tools.mcpCatalogLoadFailed')}</LoadFailure>;

  async function install() {
    setFailed(false);
    // The digest ties the request to the details that the user has seen.
    const selection = { id: item.id, digest: value?.digest };
    async function send(scope: string) {
      const result = await window.ostrelAPI.installRegistryItem('mcps', selection, profile, scope);
      // Reads the details again, so that the next attempt carries the new digest and the user sees
      // the new rows first. Not awaited, so the result goes back without delay.
      if (result.error === MCP_ENTRY_CHANGED) void reload();
      return result;
    }
    // `onInstall` resolves to the failure text or to undefined, which becomes true or false here.
    setFailed(Boolean(await onInstall({ name: item.id, send })));
  }

  return (
    <>
      <Facts
        facts={rows.map(({ label, value, mono, chips }) => [
          t(`tools.registryRows.${label}`, { defaultValue: label }),
          // Each on its own line: a value may hold whatever would part them.
          (chips && mono ? chips : [value ?? chips?.join(', ')]).map((text) => (
            <bdi key={text} className={mono || chips ? 'code' : undefined}>
              {text}
            </bdi>
          )),
        ])}
      />
      {keys.length > 0 && (
        <Banner tone="warn">
          {t('tools.mcpGetsKeys')} <bdi className="code">{keys.join(', ')}</bdi>
        </Banner>
      )}
      <div className="ends">
        <span className="fill note soft">
          {t(failed ? 'tools.mcpInstallFailed' : runsHere ? 'tools.mcpStrangersProgram' : 'tools.mcpStrangersServer')}
        </span>
        <InstallButton name={item.id} list={list} onClick={install} />
      </div>
    </>
  );
}
