import { useCallback, useState } from 'react';
import { MCP_SCOPE_CHANGED, type McpResult } from '../../../shared/engine/mcp.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { joined, useI18n } from '../../i18n/index.ts';
import { refusalOf } from '../../refusal.ts';
import { createStore, useStore } from '../../store.ts';
import { useMounted } from '../../use-mounted.ts';
import { useReading } from '../../use-reading.ts';

export interface McpChange {
  /** The server that it is about. */
  name: string;
  send(scope: string): Promise<McpResult>;
  failedKey: string;
}

type McpOutcome = McpResult & { failure?: string };

/** The registry's installer refuses in English sentences. */
const REGISTRY_REFUSALS = [
  [/^Already configured$/, 'mcp-exists'],
  [/^Registry lookup failed$/, 'mcp-catalog-unavailable'],
  [/^(Invalid registry|Registry (selection|path)|MCP manifest) /, 'mcp-entry-unusable'],
] as const;

/** Counts the changes whose list had gone before they ended. The list that came since must be read again by itself. */
const lateChanges = createStore(0);

/** A profile's servers, and the one way to change them: one at a time, and the list is read again after each. */
export function useMcpServers(profile: string) {
  const { t } = useI18n();
  const isMounted = useMounted();
  const late = useStore(lateChanges);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a late change asks again.
  const listing = useReading(useCallback(() => window.ostrelAPI.listMcpServers(profile), [profile, late]));
  const [busy, setBusy] = useState<string>();

  /** A code in the user's words; anything else follows the sentence of `failedKey`. */
  function explain(error: string, failedKey: string, name = ''): string {
    if (error === MCP_SCOPE_CHANGED) return t('tools.mcpScopeChanged');
    const code = REGISTRY_REFUSALS.find(([sentence]) => sentence.test(error))?.[1] ?? error;
    const known = /^[a-z-]+$/.test(code) && t(`tools.mcpErrors.${code}`, { name, defaultValue: error });
    return known && known !== error ? known : joined(t(failedKey), error);
  }

  async function change({ name, send, failedKey }: McpChange): Promise<McpOutcome> {
    const mark = (now: boolean) => setBusy(now ? name : undefined);
    const result = await whileBusy(mark, async () => {
      const reply = await send(listing.value?.scope ?? '').catch(
        (error): McpResult => ({ success: false, error: refusalOf(error) }),
      );
      if (isMounted()) await listing.reload();
      else lateChanges.update((count) => count + 1);
      return reply;
    });
    return result.success ? result : { ...result, failure: explain(result.error ?? '', failedKey, name) };
  }

  return { ...listing, servers: listing.value?.servers, busy, change, explain };
}

export type McpServerList = ReturnType<typeof useMcpServers>;
