import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { engineAtAddress } from '../../../shared/engine/remote-url.ts';

/** Equal for equal records, whatever the order of their fields. */
function canonical(value: unknown): string {
  return JSON.stringify(value, (_, part: unknown) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );
}

/** The engine behind a connection, by its place: one that has got another key is still the same. */
export function engineOf({ mode, identityRevision, remoteUrl, ssh }: PublicConnectionConfig): string {
  if (mode === 'local') return canonical([mode, identityRevision]);
  const place = mode === 'remote' ? engineAtAddress(remoteUrl) : [ssh?.username, ssh?.host, ssh?.port];
  return canonical([mode, place]);
}

/**
 * Gives each engine that the window has seen an object of its own, which stands for its drafts. Going back to an engine
 * brings them back. One that can't be told from others gets a new object every time.
 */
export function createDraftScopes(): (config: PublicConnectionConfig) => object {
  const scopes = new Map<string, object>();
  return (config) => {
    if (config.mode !== 'local' && !config.identityRevision) return {};
    const engine = engineOf(config);
    const scope = scopes.get(engine) ?? {};
    scopes.set(engine, scope);
    return scope;
  };
}

/** Whether only the road of the chat changed, not what is at its end. */
export function isTransportChange(before: PublicConnectionConfig | undefined, next: PublicConnectionConfig): boolean {
  if (!before || (next.mode !== 'local' && typeof next.identityRevision !== 'string')) return false;
  const { remoteChatTransport, sshChatTransport, ...identity } = next;
  const { remoteChatTransport: remoteBefore, sshChatTransport: sshBefore, ...identityBefore } = before;
  const moved = remoteChatTransport !== remoteBefore || sshChatTransport !== sshBefore;
  return moved && canonical(identity) === canonical(identityBefore);
}
