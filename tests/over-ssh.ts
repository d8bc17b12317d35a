/** The real application, connected to an engine on an SSH host that answers with the practice model. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { root } from '../scripts/build.ts';
import { createUser, freePort, reload } from './application.ts';
import { startSshHost } from './ssh-host.ts';

export type OverSsh = Awaited<ReturnType<typeof startOverSsh>>;

/**
 * No engine is installed here, and the host's gateway has never run. Without `connect`, the Welcome screen shows.
 * `faults` are those of the host's engine.
 */
export async function startOverSsh({ connect = true, env = {} as NodeJS.ProcessEnv, faults = '' } = {}) {
  const [user, host, remotePort] = await Promise.all([createUser(), startSshHost(), freePort()]);
  /** A path in the engine's home on the host. */
  const far = (path = '') => join(host.home, '.ostrel', path);
  const model = spawn(process.execPath, [join(root, 'peers/model/server.ts'), '--port', '0']);
  const modelUrl = String(await once(model.stdout, 'data')).trim();
  writeFileSync(far('config.yaml'), `# mine\nmodel: {provider: custom, default: practice, base_url: "${modelUrl}"}\n`);

  /** Also after a quit: the connection is saved. */
  const start = () => user.start({ PATH: host.PATH, ...env });
  const application = await start();
  const { page } = application;
  if (faults) writeFileSync(far('.env'), `OSTREL_STANDIN=${faults}\n`);
  if (connect) {
    await page.evaluate(
      ({ host, port, username, keyPath, remotePort, localPort }) =>
        ostrelAPI.setSshConfig(host, port, username, keyPath, remotePort, localPort),
      { ...host.login, remotePort, localPort: await freePort() },
    );
    await reload(page);
    await composer(page).waitFor();
  }

  async function stop(): Promise<void> {
    model.kill();
    await user.remove();
    await host.stop();
  }
  return { user, host, far, remotePort, modelUrl, application, page, start, stop };
}

const composer = (page: Page) => page.locator('textarea').filter({ visible: true });

/** Sends a prompt in the chat that is shown. */
export async function say(page: Page, prompt: string): Promise<void> {
  await composer(page).fill(prompt);
  await page.keyboard.press('Enter');
}
