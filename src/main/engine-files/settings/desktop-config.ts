import { join } from 'node:path';
import { enginePaths } from '../../profile-paths/index.ts';
import { changeSharedFile, createCachedReader, parseJsonObject, setAside } from '../../shared-files/index.ts';

/** The application's own settings for this data root: connection and language. Keys it doesn't know stay in the file. */
export interface DesktopConfig {
  connectionMode?: string;
  remoteUrl?: string;
  /** Clear text of earlier versions, and of systems without a keyring. */
  remoteApiKey?: string;
  /** The remote key as secure storage sealed it, in Base64. */
  remoteApiKeySealed?: string;
  remoteChatTransport?: string;
  sshChatTransport?: string;
  sshConfig?: Record<string, unknown>;
  /** By host, the profiles whose gateways their user has stopped there. */
  stoppedSshGateways?: Record<string, unknown>;
  locale?: string;
  [other: string]: unknown;
}

const read = createCachedReader((text): DesktopConfig => parseJsonObject(text) ?? {});
const configFile = (root = enginePaths.OSTREL_HOME) => join(root, 'desktop.json');

/** A copy of a data root's settings; empty when there is no file or none that can be read. */
export function readDesktopConfig(root?: string): DesktopConfig {
  return { ...read(configFile(root)) };
}

/** Changes the settings as they stand in the file now, so that two writers don't undo each other. */
export function changeDesktopConfig(change: (config: DesktopConfig) => DesktopConfig): void {
  const file = configFile();
  changeSharedFile(file, (text) => {
    const config = parseJsonObject(text);
    if (text?.trim() && !config) {
      console.warn('[connection] settings file can not be read; kept as', setAside(file, text));
    }
    return JSON.stringify(change(config ?? {}), null, 2);
  });
}
