/** A clean Debian in a folder, with one ordinary user. Its mounts and processes end with the command that made them. */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';

const ENVIRONMENT = ['PATH=/usr/sbin:/usr/bin:/sbin:/bin', 'LANG=C.UTF-8', 'DEBIAN_FRONTEND=noninteractive'];
const ENTER = 'mount -t proc proc "$0/proc" && mount --rbind /dev "$0/dev" && exec chroot "$0" env -i "$@"';

export function makeCleanDebian(folder: string): void {
  execFileSync('unshare', ['--mount', 'sh', join(import.meta.dirname, 'clean-debian.sh'), folder], {
    stdio: 'inherit',
  });
}

export function enterSystem(folder: string) {
  const start = (...words: string[]) =>
    spawn('unshare', ['--mount', '--pid', '--kill-child', 'sh', '-c', ENTER, folder, ...ENVIRONMENT, ...words], {
      stdio: ['ignore', 'ignore', 'inherit'],
    });

  async function asRoot(script: string): Promise<void> {
    const [code] = await once(start('sh', '-ec', script), 'exit');
    if (code !== 0) throw new Error(`Failed with ${code}: ${script}`);
  }

  return {
    asRoot,
    install(file: string): Promise<void> {
      copyFileSync(file, join(folder, 'tmp/quorvel.deb'));
      return asRoot('apt-get install -y -qq --no-install-recommends /tmp/quorvel.deb');
    },
    /** Logs the user in on a screen of their own and clicks the menu entry. Answers the way to log out. */
    launchFromMenu(settings: Record<string, string | number>): () => Promise<unknown> {
      const variables = Object.entries(settings).map(([name, value]) => `${name}=${value}`);
      const click = 'gio launch /usr/share/applications/quorvel.desktop && sleep infinity';
      const session = start('runuser', '-u', 'person', '--', 'env', ...variables, 'xvfb-run', '-a', 'sh', '-c', click);
      const ended = once(session, 'exit');
      return () => {
        session.kill('SIGKILL');
        return ended;
      };
    },
  };
}
