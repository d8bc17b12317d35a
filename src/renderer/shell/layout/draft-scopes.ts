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

/**
 * Gives each connection that the window has seen an object of its own, which stands for its drafts. Going back to a
 * connection brings them back. One that can't be told from others gets a new object every time.
 */
export function createDraftScopes(): (config: PublicConnectionConfig) => object {
  const scopes = new Map<string, object>();
  return ({ mode, identityRevision, remoteUrl, ssh }) => {
    if (mode !== 'local' && !identityRevision) return {};
    const place = mode === 'remote' ? engineAtAddress(remoteUrl) : mode === 'ssh' ? ssh : undefined;
    const identity = canonical({ mode, place, identityRevision });
    const scope = scopes.get(identity) ?? {};
    scopes.set(identity, scope);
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
