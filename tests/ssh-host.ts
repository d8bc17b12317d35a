/**
 * A host to log in to: a real sshd on loopback, with a home whose name has a blank and a shell that talks.
 * `SSH_HOST_PYTHON` names a folder whose `python3` is the host's, such as that of an older Python.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { endProcessesNaming } from './machine.ts';

const SSHD = '/usr/sbin/sshd';
export const hasSshd = existsSync(SSHD);
if (!hasSshd) console.warn('openssh-server is not installed: the tests of SSH are skipped.');

export async function startSshHost() {
  const folder = mkdtempSync(join(tmpdir(), 'ssh-host-'));
  const at = (name: string) => join(folder, name);
  const home = at('far home');
  const launcher = join(home, '.ostrel/desktop-remote-ostrel');
  for (const made of [join(home, '.ostrel'), at('bin')]) mkdirSync(made, { recursive: true });
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true });
  const makeKey = (name: string) => execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', at(name)]);
  for (const name of ['host', 'user', 'other']) makeKey(name);
  const script = (file: string, text: string) => writeFileSync(file, `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  // A copy, since the application patches the engine that it finds there.
  const checkout = join(home, '.ostrel/ostrel-agent');
  cpSync(join(import.meta.dirname, '../peers/engine'), checkout, { recursive: true });
  script(launcher, `exec /usr/bin/python3 -B "${checkout}/ostrel" "$@"`);
  const { SSH_HOST_PYTHON: python } = process.env;
  writeFileSync(join(home, '.bashrc'), `echo Welcome to the far host\n${python ? `PATH="${python}:$PATH"\n` : ''}`);
  // `ssh` ignores HOME, and nobody's own known_hosts may be touched.
  writeFileSync(at('config'), `UserKnownHostsFile ${at('known_hosts')}\nIdentitiesOnly yes\nIdentityAgent none\n`);
  script(at('bin/ssh'), `exec /usr/bin/ssh -F "${at('config')}" "$@"`);

  const options = [`AuthorizedKeysFile=${at('user.pub')}`, 'StrictModes=no', 'UsePAM=yes', `SetEnv=HOME="${home}"`];
  const sockets = new Set<Socket>();
  let isAway = false;
  let connections = 0;
  let roundTripMs = 0;
  // One sshd for each connection, on its standard streams: cutting the line then ends all that belongs to it.
  const server = createServer((socket) => {
    if (isAway) return void socket.destroy();
    connections++;
    const words = ['-i', '-f', '/dev/null', '-h', at('host'), ...options.flatMap((option) => ['-o', option])];
    const sshd = spawn(SSHD, words, { stdio: ['pipe', 'pipe', 'ignore'] });
    sockets.add(socket);
    for (const stream of [socket, sshd.stdin]) stream.on('error', () => {}); // The line was cut.
    socket.on('close', () => sshd.stdin.end());
    travel(socket, sshd.stdin);
    travel(sshd.stdout, socket);
  });
  /** Every piece is half a round trip under way, however many travel at once. */
  function travel(from: Readable, to: Writable): void {
    from.on('data', (piece) => setTimeout(() => to.write(piece), roundTripMs / 2));
    from.on('end', () => setTimeout(() => to.end(), roundTripMs / 2));
  }
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;

  function cut(): void {
    for (const socket of sockets) socket.destroy();
    sockets.clear();
  }

  return {
    home,
    launcher,
    checkout,
    login: { host: '127.0.0.1', port, username: userInfo().username, keyPath: at('user') },
    wrongKey: at('other'),
    /** For whoever runs `ssh`. */
    PATH: `${at('bin')}${delimiter}${process.env.PATH}`,
    connections: () => connections,
    cut,
    /** As from another continent. */
    moveAway(ms: number): void {
      roundTripMs = ms;
    },
    /** A cut after which no login works, until it comes back. */
    goAway(): void {
      isAway = true;
      cut();
    },
    comeBack(): void {
      isAway = false;
    },
    rememberAnotherHostKey: () =>
      writeFileSync(at('known_hosts'), `[127.0.0.1]:${port} ${readFileSync(at('other.pub'), 'utf8')}`),
    async stop(): Promise<void> {
      cut();
      server.close();
      // By their command line, which names this host's folder: an id in a record may be anybody's by now.
      await endProcessesNaming(folder);
      rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
    },
  };
}
