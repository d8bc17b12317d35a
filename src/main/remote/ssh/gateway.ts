/**
 * Finds, starts and restarts the gateways of an SSH host.
 *
 * - One that its user has stopped starts again only for what they themselves ask of it, also after Quorvel was closed.
 * - One at work, or without a key, is never restarted unasked. One older than the patch or the last update is.
 */
import { profileArgs } from '../../engine-files/index.ts';
import { compatibilityWarning, type DashboardCompatResult } from '../../engine-patch/index.ts';
import { answersHealth, readApiGatewayActivity } from '../../gateway/index.ts';
import { profileKey } from '../../profile-paths/index.ts';
import { RemoteError } from '../failure.ts';
import type { RemoteRequestConfig } from '../http/address.ts';
import { sshProfileHome } from './engine-command.ts';
import { GATEWAY_PROGRAM, type GatewayState } from './gateway-program.ts';
import { type GatewaySettings, giveKey, ownPort, readGatewaySettings } from './gateway-settings.ts';
import type { SshLine } from './line/line.ts';
import { ensureSshDashboardCompatibility } from './patch.ts';
import type { StoppedGateways } from './stopped-gateways.ts';

/** An end and a start, each of which may take 40 s. */
const CHANGE_MS = 90_000;

interface Gateway extends GatewaySettings {
  /** It was at work, and so still runs the engine as it was before the patch or the update. */
  awaitsRestart?: boolean;
}

/** The address and the key that belong together. */
export type SshTarget = RemoteRequestConfig & Pick<Gateway, 'awaitsRestart'> & { profile: string };

/** A restart is one program on the host: a lost line leaves no gateway stopped. */
type Change = 'start' | 'restart';

/** Where a look at a gateway begins. */
interface Standpoint {
  home: string;
  /** The server's source, when it holds the patch. */
  source?: string;
}

/** What a look finds on the host. */
interface Found {
  profile: string;
  home: string;
  settings: GatewaySettings;
  state: GatewayState;
}

interface SshGatewayOptions {
  /** That of a default profile which names none. */
  remotePort: number;
  /** Where the default profile's forwarding listens, if that port is free. */
  localPort?: number;
  /** False while the user keeps to the legacy road: the engine is then left as it is. */
  mayPatch?(): boolean;
  stopped?: StoppedGateways;
}

function assertNoStranger({ foreignPorts }: GatewayState, port: number): void {
  if (foreignPorts.includes(port)) throw new RemoteError('ssh-port-foreign', { port });
}

/** The gateways of one host. */
export function createSshGateways(
  line: SshLine,
  { remotePort, localPort, mayPatch = () => true, stopped = new Set() }: SshGatewayOptions,
) {
  /** By profile: the last of its starts and stops, the look that is under way, and what the last one found. */
  const changes = new Map<string, Promise<unknown>>();
  const looking = new Map<string, Promise<Gateway>>();
  const known = new Map<string, Gateway>();
  const standpoints = new Map<string, Standpoint>();
  let lastWarning = '';

  const control = (action: 'status' | Change | 'stop', profile: string, home: string, more = {}) =>
    line.python<GatewayState>(
      GATEWAY_PROGRAM,
      { action, profile, home, words: profileArgs(profile), ...more },
      CHANGE_MS,
    );

  const forward = (profile: string, port: number) => line.forward(port, profile === 'default' ? localPort : undefined);

  function inTurn<Result>(profile: string, change: () => Promise<Result>): Promise<Result> {
    const done = Promise.allSettled([changes.get(profile)]).then(change);
    changes.set(profile, done);
    return done;
  }

  /** The server's source, when it holds the patch. */
  function patchedSource(result: DashboardCompatResult): string | undefined {
    const warning = compatibilityWarning(result);
    if (warning && warning !== lastWarning) console.warn('[ssh] Dashboard compatibility check failed:', warning);
    lastWarning = warning;
    return result.compatible ? result.path : undefined;
  }

  async function isAtRest(profile: string, { port, key }: Gateway, pid: number): Promise<boolean> {
    const [address, headers] = [await forward(profile, port), { Authorization: `Bearer ${key}` }];
    // One that doesn't say may be at work.
    return !(await readApiGatewayActivity(address, headers, pid).catch(() => true));
  }

  /** Port and key are settled before anything is stopped. */
  async function bringUp(change: Change, { profile, home, settings, state }: Found): Promise<Gateway> {
    const port =
      profile === 'default' ? settings.port || remotePort : await ownPort(line, home, settings.port, remotePort);
    assertNoStranger(state, port);
    const key = settings.key || (await giveKey(line, home));
    known.delete(profile);
    await control(change, profile, home, { port });
    return { port, key };
  }

  const lookFrom = (profile: string, { home, source }: Standpoint) =>
    Promise.all([control('status', profile, home, { source }), readGatewaySettings(line, home)]);

  /** Home and patch are looked at every time. To spare a journey the rest is read meanwhile, and counts if both hold. */
  async function lookAround(profile: string): Promise<Found> {
    const last = standpoints.get(profile);
    const early = last && lookFrom(profile, last);
    early?.catch(() => {}); // Heard below, unless something has changed.
    const [home, patch] = await Promise.all([
      sshProfileHome(line, profile),
      mayPatch() ? ensureSshDashboardCompatibility(line) : undefined,
    ]);
    const source = patch && patchedSource(patch);
    standpoints.set(profile, { home, source });
    const holds = last?.home === home && last.source === source && !(source && patch?.applied);
    const [state, settings] = await (early && holds ? early : lookFrom(profile, { home, source }));
    return { profile, home, settings, state };
  }

  const runs = async (profile: string, home?: string) =>
    (await control('status', profile, home ?? (await sshProfileHome(line, profile)))).runs;

  async function ensureRunning(profile: string): Promise<Gateway> {
    stopped.delete(profile);
    const found = await lookAround(profile);
    const { home, state, settings } = found;
    if (!state.runs) return bringUp('start', found);
    // One that runs without a key may be at work for somebody: it is not ours to restart.
    if (!settings.key) throw new RemoteError('ssh-gateway-without-key', { file: `${home}/.env` });
    const gateway = { ...settings, port: settings.port || remotePort };
    assertNoStranger(state, gateway.port);
    if (!state.pid || !state.isOutdated) return gateway;
    if (!(await isAtRest(profile, gateway, state.pid))) return { ...gateway, awaitsRestart: true };
    try {
      return await bringUp('restart', found);
    } catch (error) {
      // Such as a service that this login may not restart. All but the chat's socket works as it is.
      if (!(await runs(profile, home).catch(() => false))) throw error;
      console.warn('[ssh] Failed to restart outdated gateway:', (error as Error).message);
      return { ...gateway, awaitsRestart: true };
    }
  }

  function look(profile: string): Promise<Gateway> {
    async function lookNow(): Promise<Gateway> {
      try {
        const gateway = await ensureRunning(profile);
        known.set(profile, gateway);
        return gateway;
      } catch (error) {
        known.delete(profile);
        throw error;
      } finally {
        looking.delete(profile);
      }
    }
    const underWay = looking.get(profile) ?? inTurn(profile, lookNow);
    looking.set(profile, underWay);
    return underWay;
  }

  async function stillThere(profile: string): Promise<Gateway | undefined> {
    if (!line.isUp()) known.clear();
    const gateway = known.get(profile);
    return gateway && (await answersHealth(await forward(profile, gateway.port))) ? gateway : undefined;
  }

  /** Whoever works on the host, or with another Quorvel, may have started it since. */
  async function isStopped(name?: string): Promise<boolean> {
    const profile = profileKey(name);
    while (stopped.has(profile)) {
      const change = changes.get(profile);
      await Promise.allSettled([change]);
      if (!(await runs(profile))) return true;
      if (change === changes.get(profile)) stopped.delete(profile);
    }
    return false;
  }

  return {
    /**
     * The way to a profile's gateway, which is started if need be; one that its user has stopped, only for what they
     * themselves ask of it (`atWish`). `fresh` trusts nothing that was found before.
     */
    async target(name?: string, { fresh = false, atWish = false } = {}): Promise<SshTarget> {
      const profile = profileKey(name);
      if (!atWish && (await isStopped(profile))) throw new RemoteError('ssh-gateway-stopped');
      const { port, key, awaitsRestart } = (!fresh && (await stillThere(profile))) || (await look(profile));
      const remoteUrl = await forward(profile, port);
      return { remoteUrl, apiKey: key, profile, service: 'api-server', awaitsRestart, host: line.login.host };
    },

    /** After an update: each gateway is looked at again before its next use. */
    forgetAll: (): void => known.clear(),

    runs: (name?: string, home?: string): Promise<boolean> => runs(profileKey(name), home),

    isStopped,

    /** Starts one that doesn't run. */
    restart(name?: string): Promise<void> {
      const profile = profileKey(name);
      stopped.delete(profile);
      looking.delete(profile); // Whoever asks from now on waits for a look after it.
      return inTurn(profile, async () => {
        known.set(profile, await bringUp('restart', await lookAround(profile)));
      });
    },

    /** Not for good when the profile is deleted: another one may get its name. */
    stop(name?: string, isForGood = false): Promise<void> {
      const profile = profileKey(name);
      const note = () => (isForGood ? stopped.add(profile) : stopped.delete(profile));
      note();
      looking.delete(profile); // Whoever asks from now on waits for a look after the stop.
      return inTurn(profile, async () => {
        note(); // Also after a look that had still to begin.
        known.delete(profile);
        await control('stop', profile, await sshProfileHome(line, profile));
      }).catch((error) => {
        stopped.delete(profile);
        throw error;
      });
    },
  };
}
