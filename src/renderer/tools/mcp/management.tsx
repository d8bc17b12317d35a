/*
 * Shows a profile's MCP servers with search, adding, testing, switching and removing, and opens
 * the catalogs beside them. Each of these changes runs through `act`, which passes it to the
 * list's `change` and then tells the user how it ended, in a banner or, if the page has gone, in a
 * toast. Rows, dialog and catalogs share one `list`, so a change started in one of them locks the
 * others. The outer component only decides when the whole session starts afresh.
 */
import { useEffect, useId, useState } from 'react';
import { MCP_SCOPE_CHANGED, type McpResult, type McpServer } from '../../../shared/engine/mcp.ts';
import { useI18n } from '../../i18n/index.ts';
import {
  Banner,
  Button,
  classes,
  Empty,
  IconButton,
  KEEPS_FOCUS,
  LoadFailure,
  SearchInput,
  Skeleton,
  toast,
  useConfirm,
} from '../../ui/index.ts';
import { useMounted } from '../../use-mounted.ts';
import { AddServerDialog } from './add-dialog.tsx';
import { type CatalogProps, EngineCatalog } from './engine-catalog.tsx';
import { McpCatalog } from './registry-catalog.tsx';
import { ServerRow } from './server-row.tsx';
import { type McpChange, useMcpServers } from './use-servers.ts';
import './mcp.css';

interface McpManagementProps {
  profile: string;
  profileLabel: string;
  /** The public registry installs on this machine only. */
  catalogAllowed: boolean;
}

/** On a narrow page the catalogs open below all servers, where a long list would hide them. */
function revealBelow(catalogs: HTMLElement | null): void {
  // React calls this ref with null when the catalogs go, hence the optional chaining. The element
  // before them is the section with the servers.
  const list = catalogs?.previousElementSibling as HTMLElement | null | undefined;
  // Side by side, both have the same top and nothing scrolls. Stacked, say with the list at 200
  // and the catalogs at 1400, the catalogs are brought into view.
  if (catalogs && list && catalogs.offsetTop > list.offsetTop) catalogs.scrollIntoView({ block: 'start' });
}

/** Begins anew with each saved connection, which ends the scope of what it showed. */
export function McpManagement(props: McpManagementProps) {
  const [revision, setRevision] = useState(0);
  // What the subscription returns becomes the effect's cleanup, so the arrow must keep returning
  // it.
  useEffect(() => window.ostrelAPI.onConnectionConfigChanged(() => setRevision((last) => last + 1)), []);
  // A new key makes React discard the session with its filter, notice and open dialogs. Changes
  // still under way then find their page unmounted and report by toast. `profileLabel` is not part
  // of the key: a new label alone keeps the session.
  return <McpManagementSession key={JSON.stringify([props.profile, props.catalogAllowed, revision])} {...props} />;
}

function McpManagementSession({ profile, profileLabel, catalogAllowed }: McpManagementProps) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const catalogId = useId();
  const list = useMcpServers(profile);
  // Narrows the servers here and also serves as the search of the public registry's catalog.
  const [filter, setFilter] = useState('');
  const [adding, setAdding] = useState(false);
  const [browsing, setBrowsing] = useState(false);
  const isMounted = useMounted();
  const [notice, setNotice] = useState<{ tone: 'ok' | 'bad'; text: string }>();
  const [confirm, question] = useConfirm();
  // Stays undefined until the servers have been read, which lets the page tell loading from a
  // search without matches.
  const shown = list.servers?.filter(({ name, detail }) =>
    `${name} ${detail}`.toLowerCase().includes(filter.trim().toLowerCase()),
  );

  // Runs one change and reports it. `done` words the success and is called only if there is no
  // `failure`. The full outcome is returned as well, because some callers need the tools or the
  // failure text.
  async function act(change: McpChange, done: (result: McpResult) => string) {
    setNotice(undefined);
    const outcome = await list.change(change);
    const { failure, error } = outcome;
    const told = failure ? { tone: 'bad' as const, text: failure } : { tone: 'ok' as const, text: done(outcome) };
    // Asked after the await, since the page may have gone while the change ran.
    if (isMounted()) setNotice(told);
    // A test may take a minute, and the user looks elsewhere meanwhile. Another list's servers are another matter.
    else if (error !== MCP_SCOPE_CHANGED) toast(`${change.name}: ${told.text}`, { tone: told.tone });
    return outcome;
  }

  // Builds the handlers for one row. Each `send` receives its scope only when the change is
  // carried out, so it uses the scope of the listing known at that moment.
  const actionsOf = ({ name }: McpServer) => ({
    async onTest() {
      const send = (scope: string) => api.testMcpServer(name, profile, scope);
      // A successful answer without tools becomes an empty array, not undefined, because the row
      // takes undefined for a failed test.
      const { success, tools = [] } = await act({ name, send, failedKey: 'tools.mcpTestFailed' }, ({ tools = [] }) =>
        t('tools.mcpTestPassed', { count: tools.length }),
      );
      return success ? tools : undefined;
    },
    // The row expects no answer here: the notice tells the result, and the switch follows the list
    // once it has been read again.
    onToggle(enabled: boolean) {
      const send = (scope: string) => api.setMcpServerEnabled(name, enabled, profile, scope);
      void act({ name, send, failedKey: 'tools.mcpToggleFailed' }, () =>
        t(enabled ? 'tools.mcpEnabled' : 'tools.mcpDisabled'),
      );
    },
    async onRemove() {
      const asked = {
        title: t('tools.mcpRemoveConfirm', { name }),
        text: t('tools.fromNextChat'),
        confirmLabel: t('tools.mcpRemove'),
        danger: true,
      };
      const send = (scope: string) => api.removeMcpServer(name, profile, scope);
      if (await confirm(asked))
        await act({ name, send, failedKey: 'tools.mcpRemoveFailed' }, () => t('tools.mcpRemoved'));
    },
  });

  // Handed to both catalogs, so that their installations take the same path and respect the same
  // lock.
  const catalog: CatalogProps = {
    profile,
    list,
    // Adds the failure sentence that the catalogs leave out. An installation that goes on in the
    // background is reported as started, not as done. Only the failure text goes back, undefined
    // meaning success.
    async onInstall(change) {
      const done = ({ background }: McpResult) => t(background ? 'tools.mcpInstallStarted' : 'tools.mcpInstalled');
      return (await act({ ...change, failedKey: 'tools.mcpInstallFailed' }, done)).failure;
    },
  };

  return (
    <div className={classes('mcp stack', KEEPS_FOCUS)}>
      {list.failure !== undefined ? (
        <LoadFailure onRetry={list.reload}>{list.explain(list.failure, 'tools.mcpLoadFailed')}</LoadFailure>
      ) : (
        notice &&
        !adding && (
          <Banner
            tone={notice.tone}
            reveal={notice.tone === 'bad'}
            actions={<IconButton icon="close" label={t('tools.close')} onClick={() => setNotice(undefined)} />}
          >
            {notice.text}
          </Banner>
        )
      )}
      <div className="tools">
        <SearchInput label={t('tools.mcpSearch')} value={filter} onChange={setFilter} />
        <span className="fill" />
        <IconButton icon="refresh" label={t('tools.refresh')} disabled={!!list.busy} onClick={list.reload} />
        <Button aria-expanded={browsing} aria-controls={catalogId} onClick={() => setBrowsing(!browsing)}>
          {t('tools.mcpBrowseCatalog')}
        </Button>
        <Button kind="primary" icon="plus" disabled={!list.servers} onClick={() => list.busy || setAdding(true)}>
          {t('tools.mcpAddServer')}
        </Button>
      </div>
      <p className="note soft">
        {t('tools.mcpWorkspace', { profile: profileLabel })} · {t('tools.fromNextChat')}
      </p>
      <div className="beside">
        <section aria-label={t('tools.mcpCurrentServers')}>
          {!shown ? (
            list.failure === undefined && <Skeleton />
          ) : list.servers?.length === 0 ? (
            <Empty icon="plug" title={t('tools.mcpEmptyTitle')}>
              {t('tools.mcpEmptyDescription')}
            </Empty>
          ) : shown.length === 0 ? (
            <Empty icon="search" title={t('tools.mcpNoResults')} />
          ) : (
            <div className="list">
              {shown.map((server) => (
                <ServerRow key={server.name} server={server} locked={!!list.busy} {...actionsOf(server)} />
              ))}
            </div>
          )}
        </section>
        {browsing && (
          <div ref={revealBelow} id={catalogId} className="catalogs stack">
            <EngineCatalog {...catalog} />
            {catalogAllowed && <McpCatalog {...catalog} search={filter} />}
          </div>
        )}
      </div>
      {adding && (
        <AddServerDialog
          onClose={() => setAdding(false)}
          onAdd={async (input) => {
            // The dialog gets the failure text itself, since the banner is hidden while `adding`
            // is set. The notice is stored all the same and appears once the dialog has closed.
            const send = (scope: string) => api.addMcpServer(input, profile, scope);
            return (await act({ name: input.name, send, failedKey: 'tools.mcpAddFailed' }, () => t('tools.mcpAdded')))
              .failure;
          }}
        />
      )}
      {question}
    </div>
  );
}
