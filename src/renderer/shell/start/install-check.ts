import type { BuildCapabilities } from '../../../bridge/channels/install.ts';
import type { OstrelApi } from '../../../bridge/index.ts';
import type { ConnectionMode, PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { pause } from '../../pause.ts';
import { refusalOf } from '../../refusal.ts';

/** A text of the catalog with its values, put into words when it is shown. */
export interface Message {
  key: string;
  values?: Record<string, string>;
}

export interface InstallCheck {
  screen: 'welcome' | 'setup' | 'main';
  distribution: BuildCapabilities['distribution'];
  connectionMode: ConnectionMode;
  /** The active one, which a set-up is for. */
  profile?: string;
  error?: Message;
  /** Installing can't help. */
  hopeless?: boolean;
  /** The engine runs on this computer, so it is worth verifying. */
  local: boolean;
}

/** How long the start waits for answers that it doesn't need. */
const CONFIGURATION_WAIT_MS = 800;
/** An SSH host may be away, far or about to start its gateway. Whatever the main screen asks there waits for the same. */
const SSH_WAIT_MS = 5000;
const LOCKED_PAUSE_MS = 500;
/** The settings belong to another user, as after `sudo`. */
const NOT_ALLOWED = /\b(EACCES|EPERM)\b/;
/** A root that stays locked longer has a screen of its own. */
const LOCKED_TRIES = 20;

type Api = Pick<
  OstrelApi,
  | 'checkInstall'
  | 'getConnectionConfig'
  | 'startSshTunnel'
  | 'testRemoteConnection'
  | 'getConfigHealth'
  | 'gatewayStatus'
>;

/** Finds out which screen a start leads to. `report` hears what is being looked at. Never fails: doubt means "welcome". */
export async function checkInstallation(api: Api, report: (step: string) => void): Promise<InstallCheck> {
  const installation = await onceUnlocked(() => api.checkInstall()).catch(() => undefined);
  const distribution = distributionOf(installation?.distribution);
  const check: InstallCheck = { screen: 'welcome', distribution, connectionMode: 'local', local: true };
  try {
    report('common.startup.connection');
    const connection: PublicConnectionConfig = await onceUnlocked(() => api.getConnectionConfig());
    check.connectionMode = connection.mode;
    check.local = connection.mode === 'local';
    if (connection.mode === 'ssh' && connection.ssh) {
      report('common.startup.sshTunnel');
      const started = api.startSshTunnel().catch((error: unknown) => {
        console.warn('SSH tunnel failed to start on launch:', error); // The main screen's own requests tell the user.
      });
      await Promise.race([started, pause(SSH_WAIT_MS)]);
      return { ...check, screen: 'main' };
    }
    if (connection.mode === 'remote' && connection.remoteUrl) {
      report('common.startup.remote');
      if (await answers(api, connection)) return { ...check, screen: 'main' };
      return { ...check, error: { key: 'common.startup.remoteUnreachable', values: { url: connection.remoteUrl } } };
    }
    report('common.startup.localInstall');
    if (!installation?.installed || distribution === 'unknown') {
      return installation?.programIncomplete
        ? { ...check, error: { key: 'settings.backendSelfCheck.programMissing' } }
        : check;
    }
    if (distribution === 'online' && !installation.hasApiKey)
      return { ...check, screen: 'setup', profile: installation.activeProfile };
    report('common.startup.configuration');
    const settled = Promise.allSettled([api.getConfigHealth(), api.gatewayStatus()]);
    await Promise.race([settled, pause(CONFIGURATION_WAIT_MS)]);
    return { ...check, screen: 'main' };
  } catch (error) {
    if (!NOT_ALLOWED.test(refusalOf(error))) return check; // Doubt leaves everything to the user's choice.
    return { ...check, error: { key: 'health.unreadable', values: { name: 'desktop.json' } }, hopeless: true };
  }
}

/** While a sign-in is being proved nothing else is answered, which says nothing of what is installed. */
async function onceUnlocked<Value>(ask: () => Promise<Value>): Promise<Value> {
  for (let tries = 1; ; tries++) {
    try {
      return await ask();
    } catch (error) {
      if (refusalOf(error) !== 'root-locked' || tries === LOCKED_TRIES) throw error;
      await pause(LOCKED_PAUSE_MS);
    }
  }
}

/** Whether the engine at the saved address is there by now. */
export async function remoteAnswers(api: Pick<Api, 'getConnectionConfig' | 'testRemoteConnection'>): Promise<boolean> {
  return answers(api, await api.getConnectionConfig());
}

/** A test that can't run must leave a way back to this computer. */
const answers = (
  api: Pick<Api, 'testRemoteConnection'>,
  { remoteUrl, remoteChatTransport = 'auto' }: PublicConnectionConfig,
): Promise<boolean> => api.testRemoteConnection(remoteUrl, undefined, remoteChatTransport).catch(() => false);

function distributionOf(value: unknown): BuildCapabilities['distribution'] {
  return value === 'online' || value === 'offline' ? value : 'unknown';
}
