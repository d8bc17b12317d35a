import { randomBytes } from 'node:crypto';
import { profileKey } from '../../engine-files/index.ts';
import { RemoteError } from '../failure.ts';
import type { RemoteRequestConfig } from '../http/address.ts';
import { profileWords, sshProfileHome } from './engine-command.ts';
import { sshReadConfig, sshReadEnv, sshSetEnvValues } from './files.ts';
import { GATEWAY_PROGRAM } from './gateway-program.ts';
import type { SshLine } from './line/line.ts';

const CHANGE_MS = 60_000;

const FREE_PORT = `
import socket
with socket.socket() as probe:
    probe.bind(("127.0.0.1", 0))
    print(probe.getsockname()[1])
`;

interface Gateway {
  port: number;
  key: string;
}

/** The address and the key that belong together. */
export type SshTarget = RemoteRequestConfig & { profile: string };

/** The gateways of one host. `usualPort` is that of a default profile which names none. */
export function createSshGateways(line: SshLine, usualPort: number) {
  /** By profile: the look that is under way, and what the last one found. */
  const looking = new Map<string, Promise<Gateway>>();
  const known = new Map<string, Gateway>();

  const control = (action: 'status' | 'start' | 'stop', profile: string, home: string, port?: number) =>
    line.python<boolean>(GATEWAY_PROGRAM, { action, home, port, words: profileWords(profile) }, CHANGE_MS);

  async function ensureRunning(profile: string): Promise<Gateway> {
    const home = await sshProfileHome(line, profile);
    const [runs, env, config] = await Promise.all([
      control('status', profile, home),
      sshReadEnv(line, home),
      sshReadConfig(line, home),
    ]);
    let port = Number(config.getText('platforms.api_server.extra.port') || env.API_SERVER_PORT);
    if (!port && !runs && profile !== 'default') {
      port = await line.python<number>(FREE_PORT);
      await sshSetEnvValues(line, home, { API_SERVER_PORT: String(port) });
    }
    port ||= usualPort;
    let key = env.API_SERVER_KEY;
    if (!key && !runs) {
      const fresh = randomBytes(32).toString('hex');
      await sshSetEnvValues(line, home, (now) => (now.API_SERVER_KEY ? {} : { API_SERVER_KEY: fresh }));
      key = (await sshReadEnv(line, home)).API_SERVER_KEY;
    }
    // One that runs without a key may be at work for somebody: it is not ours to restart.
    if (!key) throw new RemoteError('ssh-gateway-without-key', { file: `${home}/.env` });
    if (!runs) await control('start', profile, home, port);
    known.set(profile, { port, key });
    return { port, key };
  }

  function look(profile: string): Promise<Gateway> {
    const underWay = looking.get(profile) ?? ensureRunning(profile).finally(() => looking.delete(profile));
    looking.set(profile, underWay);
    return underWay;
  }

  return {
    /** The way to a profile's gateway, which is started if need be. `fresh` trusts nothing that was found before. */
    async target(name?: string, { fresh = false } = {}): Promise<SshTarget> {
      const profile = profileKey(name);
      if (!line.isUp()) known.clear();
      if (fresh) known.delete(profile);
      const { port, key } = known.get(profile) ?? (await look(profile));
      return { remoteUrl: await line.forward(port), apiKey: key, profile, service: 'api-server' };
    },
    runs: async (name?: string, home?: string) =>
      control('status', profileKey(name), home ?? (await sshProfileHome(line, name))),
    async stop(name?: string): Promise<void> {
      await control('stop', profileKey(name), await sshProfileHome(line, name));
      known.delete(profileKey(name));
    },
  };
}
