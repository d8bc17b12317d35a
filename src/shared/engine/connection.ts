export type ConnectionMode = 'local' | 'remote' | 'ssh';

/** "legacy" keeps to the gateway's HTTP road; "auto" tries the dashboard first. */
export type RemoteChatTransport = 'auto' | 'dashboard' | 'legacy';

export interface SshSettings {
  host: string;
  port: number;
  username: string;
  keyPath: string;
  /** The engine's port on the remote host. */
  remotePort: number;
  /** The local end of the tunnel. */
  localPort: number;
}

/** How the application reaches its engine. Holds the remote key, so it never leaves the main process. */
export interface ConnectionConfig {
  mode: ConnectionMode;
  remoteUrl: string;
  apiKey: string;
  remoteChatTransport: RemoteChatTransport;
  sshChatTransport: RemoteChatTransport;
  ssh: SshSettings;
}

/** Tells engines apart by where they run, also after a restart. Holds no key. */
export function enginePlaceOf({ mode, remoteUrl, ssh }: Pick<ConnectionConfig, 'mode' | 'remoteUrl' | 'ssh'>): string {
  if (mode === 'local') return mode;
  return mode === 'remote' ? (URL.parse(remoteUrl)?.origin ?? '') : `${ssh.username}@${ssh.host}:${ssh.port}`;
}

/** What the interface may know of the connection. */
export interface PublicConnectionConfig extends Omit<ConnectionConfig, 'apiKey'> {
  /** Changes with the endpoint of the mode, and only with it. */
  identityRevision: string;
  hasApiKey: boolean;
  apiKeyLength: number;
}

export function normalizeRemoteChatTransport(value: unknown): RemoteChatTransport {
  return value === 'dashboard' || value === 'legacy' ? value : 'auto';
}

/** People edit `desktop.json` too: whatever names no other machine means this one. */
export function normalizeConnectionMode(value: unknown): ConnectionMode {
  return value === 'remote' || value === 'ssh' ? value : 'local';
}
