import { createHmac, randomBytes } from 'node:crypto';
import type { Secrets } from '../../../platform/types.ts';
import {
  type ConnectionConfig,
  type ConnectionMode,
  normalizeConnectionMode,
  normalizeRemoteChatTransport,
  type PublicConnectionConfig,
} from '../../../shared/engine/connection.ts';
import { engineAtAddress, isSameEngineAddress } from '../../../shared/engine/remote-url.ts';
import { textOf } from '../../../shared/record.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { changeDesktopConfig, type DesktopConfig, readDesktopConfig } from './desktop-config.ts';

/** The connection settings of the active data root. `secrets` keeps the remote key once secure storage may be asked. */
export function createConnectionSettings() {
  let secrets: Secrets | undefined;
  let opened: { sealed: string; key: string } | undefined;
  const revisionKey = randomBytes(32);

  function getConnectionConfig(): ConnectionConfig {
    const stored = readDesktopConfig();
    const ssh = stored.sshConfig ?? {};
    return {
      mode: normalizeConnectionMode(stored.connectionMode),
      remoteUrl: textOf(stored.remoteUrl),
      apiKey: remoteKey(stored),
      remoteChatTransport: normalizeRemoteChatTransport(stored.remoteChatTransport),
      sshChatTransport: normalizeRemoteChatTransport(stored.sshChatTransport),
      ssh: {
        host: textOf(ssh.host),
        port: Number(ssh.port) || 22,
        username: textOf(ssh.username),
        keyPath: textOf(ssh.keyPath),
        remotePort: Number(ssh.remotePort) || 8642,
        localPort: Number(ssh.localPort) || 18642,
      },
    };
  }

  function getPublicConnectionConfig(): PublicConnectionConfig {
    const { apiKey, ...config } = getConnectionConfig();
    const identityRevision = revisionOf({ apiKey, ...config });
    return { identityRevision, ...config, hasApiKey: apiKey !== '', apiKeyLength: apiKey.length };
  }

  /** Throws for a key before `keepRemoteKeyIn`. Only a desktop without a keyring has it stored in the clear. */
  function setConnectionConfig(config: ConnectionConfig): void {
    if (config.apiKey && !secrets) throw new Error('The remote key would be stored in the clear.');
    const sealed = config.apiKey && secrets?.available() ? secrets.encrypt(config.apiKey) : undefined;
    const key = sealed
      ? { remoteApiKeySealed: Buffer.from(sealed).toString('base64') }
      : { remoteApiKey: config.apiKey };
    changeDesktopConfig((stored) => {
      const { remoteApiKey: _clear, remoteApiKeySealed, ...others } = stored;
      return {
        ...others,
        connectionMode: config.mode,
        remoteUrl: config.remoteUrl,
        ...(isKeptClosed(stored, config) ? { remoteApiKeySealed } : key),
        remoteChatTransport: config.remoteChatTransport,
        sshChatTransport: config.sshChatTransport,
        sshConfig: { ...config.ssh },
      };
    });
  }

  /** While the keyring is locked the key reads as empty, and saving another setting must not lose it. */
  function isKeptClosed(stored: DesktopConfig, { apiKey, remoteUrl }: ConnectionConfig): boolean {
    const isSameServer = isSameEngineAddress(textOf(stored.remoteUrl), remoteUrl);
    return apiKey === '' && isSameServer && textOf(stored.remoteApiKeySealed) !== '' && remoteKey(stored) === '';
  }

  function remoteKey(stored: DesktopConfig): string {
    const sealed = textOf(stored.remoteApiKeySealed);
    if (!sealed) return textOf(stored.remoteApiKey);
    if (opened?.sealed === sealed) return opened.key;
    if (!secrets?.available()) return '';
    try {
      opened = { sealed, key: secrets.decrypt(Buffer.from(sealed, 'base64')) };
    } catch (error) {
      // Sealed on another machine, or the keyring was reset: the user has to enter the key again.
      console.warn('[connection] the stored remote key can not be opened', error);
      opened = { sealed, key: '' };
    }
    return opened.key;
  }

  /** The same again whenever this endpoint is, as long as Quorvel runs. */
  function revisionOf({ mode, remoteUrl, apiKey, ssh }: ConnectionConfig): string {
    const endpoint = { local: [], remote: [engineAtAddress(remoteUrl), apiKey], ssh: [ssh] }[mode];
    const identity = JSON.stringify([enginePaths.OSTREL_HOME, mode, ...endpoint]);
    return createHmac('sha256', revisionKey).update(identity).digest('hex').slice(0, 48);
  }

  return {
    getConnectionConfig,
    getPublicConnectionConfig,
    setConnectionConfig,
    /** To be called once the system's secure storage may be asked; before that the remote key reads as empty. */
    keepRemoteKeyIn(storage: Secrets): void {
      secrets = storage;
      opened = undefined;
    },
  };
}

/**
 * The remote key to store. The interface never knows the key: none, or the dots it shows, keep the stored key – but
 * only for the address that the key was entered for. An empty text removes it.
 */
export function resolveConnectionApiKeyUpdate(
  current: ConnectionConfig,
  _mode: ConnectionMode,
  remoteUrl: string,
  key?: string,
): string {
  const typed = key?.trim();
  if (typed !== undefined && !/^[•*]+$/.test(typed)) return typed;
  return isSameEngineAddress(remoteUrl, current.remoteUrl) ? current.apiKey : '';
}
