/*
 * Lists the MCP servers that the engine offers for a profile and lets the user install one. A
 * click installs at once if the entry asks for no variables; otherwise a dialog collects them
 * first. Both ways end in `install`, which wraps the API call in a `send` function and hands it to
 * `onInstall`, whose owner supplies the scope and reports the result. What a button shows is read
 * from the server list that the page shares, so no installation state is kept here.
 */
import { useCallback, useId, useState } from 'react';
import type { McpCatalogEntry } from '../../../shared/engine/mcp.ts';
import { useI18n } from '../../i18n/index.ts';
import { Button, Field, FormDialog, LoadFailure, SecretInput, Skeleton } from '../../ui/index.ts';
import { useReading } from '../../use-reading.ts';
import type { McpChange, McpServerList } from './use-servers.ts';

export interface CatalogProps {
  profile: string;
  list: McpServerList;
  /** Carries it out and tells the user; answers what went wrong, if anything did. */
  onInstall(change: Omit<McpChange, 'failedKey'>): Promise<string | undefined>;
}

export function InstallButton({ name, list, onClick }: { name: string; list: McpServerList; onClick(): void }) {
  const { t } = useI18n();
  // Undefined until the servers have been read. The button then still offers the installation, but
  // `!list.servers` keeps it disabled.
  const installed = list.servers?.some((server) => server.name === name);
  // `busy` holds the name of whichever server is being changed, also by a test or a switch.
  // Without `!installed`, testing an installed "words" would make its catalog button say that it
  // is installing.
  const installing = !installed && list.busy === name;
  return (
    <Button
      size="small"
      busy={installing}
      disabled={!installing && (installed || !list.servers || !!list.busy)}
      onClick={onClick}
    >
      {t(installed ? 'discover.installed' : installing ? 'discover.installing' : 'discover.install')}
    </Button>
  );
}

/** The servers that the engine knows by itself, wherever it runs. */
export function EngineCatalog({ profile, list, onInstall }: CatalogProps) {
  const { t } = useI18n();
  const heading = useId();
  const { value, failure, reload } = useReading(useCallback(() => window.ostrelAPI.listMcpCatalog(profile), [profile]));
  // The dialog is mounted only while an entry is set here, so whatever was typed into it is gone
  // once it closes.
  const [asking, setAsking] = useState<McpCatalogEntry>();
  // The reading can fail in two ways: the call itself fails, or it succeeds and its answer carries
  // an error.
  const error = failure ?? value?.error;
  // Leaves out `failedKey`, which the owner of `onInstall` adds. Resolves to the failure text, or
  // to undefined on success.
  const install = (name: string, env: Record<string, string> = {}) =>
    onInstall({ name, send: (scope) => window.ostrelAPI.installMcpCatalogEntry(name, env, profile, scope) });

  return (
    <section aria-labelledby={heading}>
      <h2 id={heading}>{t('tools.mcpEngineCatalog')}</h2>
      {error !== undefined ? (
        <LoadFailure onRetry={reload}>{list.explain(error, 'tools.mcpErrors.mcp-catalog-unavailable')}</LoadFailure>
      ) : !value ? (
        <Skeleton rows={2} />
      ) : value.entries.length === 0 ? (
        <p className="soft">{t('tools.mcpEngineCatalogEmpty')}</p>
      ) : (
        <div className="list">
          {value.entries.map((entry) => (
            <div key={entry.name} className="row still">
              <span className="fill">
                <strong>
                  <bdi>{entry.name}</bdi>
                </strong>
                <span className="note soft" dir="auto">
                  {entry.description}
                </span>
              </span>
              <InstallButton
                name={entry.name}
                list={list}
                onClick={() => (entry.requiredEnv.length > 0 ? setAsking(entry) : install(entry.name))}
              />
            </div>
          ))}
        </div>
      )}
      {value?.diagnostics.map((line) => (
        <p key={line} className="note faint">
          {line}
        </p>
      ))}
      {asking && <VariablesDialog entry={asking} install={install} onClose={() => setAsking(undefined)} />}
    </section>
  );
}

interface VariablesProps {
  entry: McpCatalogEntry;
  install(name: string, env: Record<string, string>): Promise<string | undefined>;
  onClose(): void;
}

function VariablesDialog({ entry: { name, requiredEnv }, install, onClose }: VariablesProps) {
  const { t } = useI18n();
  const [env, setEnv] = useState<Record<string, string>>({});
  const [error, setError] = useState<string>();
  // Blank counts as missing: "  " becomes '', which keeps the submit button disabled for a
  // required variable.
  const keyFor = (variable: string) => env[variable]?.trim() ?? '';

  async function submit() {
    // `env` holds only the fields that were edited. An optional variable that was never touched is
    // not sent at all, while one that was typed and cleared again goes out as ''.
    const typed = Object.keys(env).map((variable) => [variable, keyFor(variable)]);
    // On failure the dialog stays open with the typed values, so that the user can correct them
    // and submit again.
    const failure = await install(name, Object.fromEntries(typed));
    if (failure) setError(failure);
    else onClose();
  }

  return (
    <FormDialog
      open
      title={name}
      submitLabel={t('tools.mcpInstall')}
      submitDisabled={requiredEnv.some((it) => it.required && !keyFor(it.name))}
      error={error}
      onSubmit={submit}
      onClose={onClose}
    >
      {requiredEnv.map((variable) => (
        <Field key={variable.name} label={variable.name} help={variable.prompt}>
          <SecretInput
            value={env[variable.name] ?? ''}
            onChange={({ target }) => setEnv({ ...env, [variable.name]: target.value })}
          />
        </Field>
      ))}
    </FormDialog>
  );
}
