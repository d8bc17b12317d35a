import { randomBytes } from 'node:crypto';
import type { EnvValues } from '../../engine-files/index.ts';
import { EngineFileError } from '../../shared-files/index.ts';
import { RemoteError } from '../failure.ts';
import { sshEditConfig, sshReadConfig, sshReadEnv, sshSetEnvValues } from './files.ts';
import type { SshLine } from './line/line.ts';

const PORT_PATH = 'platforms.api_server.extra.port';

const FREE_PORT = `
import socket
with socket.socket() as probe:
    probe.bind(("127.0.0.1", 0))
    print(probe.getsockname()[1])
`;

const OTHER_HOMES = `
import json, pathlib, sys
home = pathlib.Path(json.load(sys.stdin.buffer))
homes = [home.parent.parent, *home.parent.iterdir()] if home.parent.name == "profiles" else []
print(json.dumps([str(other) for other in homes if other != home and other.is_dir()]))
`;

/** What a profile's files say about its gateway; 0 and the empty text where they say nothing. */
export interface GatewaySettings {
  port: number;
  key: string;
}

export async function readGatewaySettings(line: SshLine, home: string): Promise<GatewaySettings> {
  const [env, config] = await Promise.all([sshReadEnv(line, home), sshReadConfig(line, home)]);
  return { port: Number(config.getText(PORT_PATH) || env.API_SERVER_PORT) || 0, key: env.API_SERVER_KEY?.trim() ?? '' };
}

/** Makes one, unless somebody has just done so. */
export async function giveKey(line: SshLine, home: string): Promise<string> {
  const fresh = randomBytes(32).toString('hex');
  const change = (now: EnvValues) => (now.API_SERVER_KEY?.trim() ? {} : { API_SERVER_KEY: fresh });
  await sshSetEnvValues(line, home, change).catch((error) => {
    const isReadOnly = error instanceof EngineFileError && error.code === 'file-read-only';
    throw isReadOnly ? new RemoteError('ssh-gateway-without-key', { file: error.file }) : error;
  });
  return (await sshReadEnv(line, home)).API_SERVER_KEY?.trim() ?? '';
}

/** The port of a named profile that is about to start: `port`, unless it is none or another's, as a clone's is. */
export async function ownPort(line: SshLine, home: string, port: number, usualPort: number): Promise<number> {
  const others = await line.python<string[]>(OTHER_HOMES, home);
  // A profile whose files can't be read starts no gateway.
  const read = await Promise.all(others.map((other) => readGatewaySettings(line, other).catch(() => undefined)));
  const taken = new Set([0, usualPort, ...read.map((settings) => settings?.port)]);
  if (!taken.has(port)) return port;

  let free = 0;
  while (taken.has(free)) free = await line.python<number>(FREE_PORT);
  const isInConfig = await sshEditConfig(line, home, (config) => {
    if (config.getText(PORT_PATH)) config.set(PORT_PATH, free);
  });
  if (!isInConfig) await sshSetEnvValues(line, home, { API_SERVER_PORT: String(free) });
  return free;
}
