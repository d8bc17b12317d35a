/*
 * Draws one server as a fold: name and detail in the summary, buttons beside it, and transport,
 * headers, variables and tools inside. The changes themselves belong to the parent, which passes
 * the handlers and says through `locked` when none may start. The row itself keeps only whether it
 * is open and how its last test ended, so the tools found are forgotten when it unmounts.
 */
import { useState } from 'react';
import type { McpServer, McpTool } from '../../../shared/engine/mcp.ts';
import { useI18n } from '../../i18n/index.ts';
import { Badge, Button, classes, Disclosure, Facts, IconButton, Switch } from '../../ui/index.ts';

interface ServerRowProps {
  server: McpServer;
  /** A change is on its way, to this server or another. */
  locked: boolean;
  /** Answers the server's tools, or nothing when the test failed. */
  onTest(): Promise<McpTool[] | undefined>;
  onToggle(enabled: boolean): void;
  onRemove(): void;
}

export function ServerRow({ server, locked, onTest, onToggle, onRemove }: ServerRowProps) {
  const { t } = useI18n();
  const { name, enabled, boxReadOnly } = server;
  const [open, setOpen] = useState(false);
  // Undefined before the first test. An array means that the test passed, even an empty one.
  const [tested, setTested] = useState<McpTool[] | 'running' | 'failed'>();
  // Empty text comes back as it is and not as an empty element, so that the summary's `||` can
  // fall back to the "no detail" sentence.
  const code = (text: string) => text && <span className="code">{text}</span>;

  // Relies on `onTest` resolving to undefined on failure. With [] the row counts as passed and
  // opens; with undefined it shows the failure badge and stays as it was.
  async function test() {
    setTested('running');
    const tools = await onTest();
    setTested(tools ?? 'failed');
    if (tools) setOpen(true);
  }

  // Not `disabled`: a control that is switched off under the keyboard loses the focus.
  const unlessLocked =
    <Args extends unknown[]>(act: (...args: Args) => unknown) =>
    (...args: Args) =>
      void (locked || act(...args));
  // `aria-disabled` only announces the lock, and `unlessLocked` is what drops the press, so each
  // control needs both. A read-only server can still be tested but neither removed nor switched.
  // The switch shows `enabled` from the list, so it reflects a change only after the list has been
  // read again.
  return (
    <Disclosure
      open={open}
      onOpenChange={setOpen}
      summary={
        <>
          <strong>
            <bdi>{name}</bdi>
          </strong>{' '}
          {boxReadOnly && <Badge>{t('tools.mcpManagedReadOnly')}</Badge>}
          {tested === 'failed' && <Badge tone="bad">{t('tools.mcpTestFailedBadge')}</Badge>}
          <span className={classes('note soft', !open && 'cut')}>{code(server.detail) || t('tools.mcpNoDetail')}</span>
        </>
      }
      actions={
        <>
          <Button
            kind="quiet"
            size="small"
            busy={tested === 'running'}
            aria-disabled={locked}
            onClick={unlessLocked(test)}
          >
            {t('tools.mcpTest')}
          </Button>
          {!boxReadOnly && (
            <>
              <IconButton
                icon="trash"
                label={t('tools.mcpRemove')}
                aria-disabled={locked}
                onClick={unlessLocked(onRemove)}
              />
              <Switch
                aria-label={`${t('tools.mcpEnable')} ${name}`}
                aria-disabled={locked}
                checked={enabled}
                onChange={unlessLocked(onToggle)}
              />
            </>
          )}
        </>
      }
    >
      <Facts
        facts={[
          [t('tools.mcpTransport'), t(`tools.${server.transport}`)],
          [t('tools.mcpAuthHeader'), code(server.headerNames.join(', '))],
          [t('tools.mcpEnv'), code(server.envNames.join(', '))],
          [
            t('tools.title'),
            Array.isArray(tested) &&
              tested.map((tool) => (
                <p key={tool.name}>
                  {code(tool.name)} <span className="soft">{tool.description}</span>
                </p>
              )),
          ],
        ]}
      />
    </Disclosure>
  );
}
