/** A keyring of a test's own. It outlives the application, and so serves its relaunches too. */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';

const onPath = (name: string) => (process.env.PATH ?? '').split(delimiter).some((dir) => existsSync(join(dir, name)));

export const hasKeyring =
  process.platform === 'linux' && ['dbus-daemon', 'dbus-send', 'gnome-keyring-daemon'].every(onPath);

/** Without folders of services: the bus must not start the user's own keyring. */
const busConfig = (address: string) => `<busconfig>
  <type>session</type>
  <listen>${address}</listen>
  <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
</busconfig>`;

const ASK_FOR_KEYRING =
  '--session --print-reply --dest=org.freedesktop.secrets /org/freedesktop/secrets org.freedesktop.Secret.Service.ReadAlias string:default';

export async function startKeyring(folder: string) {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const env = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(folder, 'bus')}` };
  await writeFile(join(folder, 'bus.conf'), busConfig(env.DBUS_SESSION_BUS_ADDRESS));
  const bus = spawn('dbus-daemon', ['--nofork', '--print-address', `--config-file=${join(folder, 'bus.conf')}`]);
  await once(bus.stdout, 'data');

  const own = { PATH: process.env.PATH, ...env, HOME: folder, XDG_RUNTIME_DIR: folder };
  const words = ['--foreground', '--unlock', '--components=secrets'];
  const daemon = spawn('gnome-keyring-daemon', words, { env: own, stdio: ['pipe', 'ignore', 'ignore'] });
  daemon.stdin.end('x');
  const stop = () => Promise.all([end(daemon), end(bus)]);

  const ask = () => promisify(execFile)('dbus-send', ASK_FOR_KEYRING.split(' '), { env: own }).catch(() => undefined);
  while (!(await ask())?.stdout.includes('/collection/')) {
    if (daemon.exitCode !== null) await stop().then(() => Promise.reject(new Error('The keyring did not start')));
    await wait(50);
  }
  return { env, stop };
}

async function end(child: ChildProcess): Promise<void> {
  if (child.kill()) await once(child, 'exit');
}
