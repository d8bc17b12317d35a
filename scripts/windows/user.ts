/** The user of the trial's Windows: their folders, their menu, and the Quorvel that they start from it. */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { writeFirstConfig } from '../../peers/model/checkout.ts';
import { practiceModel } from '../../peers/model/server.ts';
import { freePort } from '../../tests/application.ts';
import { findWindow, goingFrom, until } from '../package/trial/person.ts';
import { nodeForWindows } from './from-npm.ts';
import type { Windows } from './machine.ts';

const USER = 'users/root/AppData';
const MENU_ENTRY = `${USER}/Roaming/Microsoft/Windows/Start Menu/Programs/Quorvel.lnk`;
export const PROGRAMS = `${USER}/Local/Programs/Quorvel`;
export const RECEIPT = `${USER}/Local/QuorvelInstall/first-install.json`;
const DATA = `${USER}/Local/quorvel`;
const AT_LOG_ON = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\RunOnce';
const dos = (path: string) => `C:\\${path.replaceAll('/', '\\')}`;

export type User = Awaited<ReturnType<typeof logIn>>;

export async function logIn(windows: Windows) {
  // The model has to listen first: port 0 lets the system choose one, and the configuration needs
  // the number.
  await once(practiceModel.listen(0, '127.0.0.1'), 'listening');
  await writeFirstConfig(windows.drive(DATA), (practiceModel.address() as AddressInfo).port);
  const [port, apiPort] = [await freePort(), await freePort()];
  // Goes with each program that `run` starts, so Quorvel has it too when the menu entry starts it,
  // and its window can be found at `port`.
  const session = {
    QUORVEL_HEADLESS: '1',
    ENABLE_CDP: '1',
    CDP_PORT: String(port),
    OSTREL_DESKTOP_DEFAULT_API_PORT: String(apiPort),
  };
  const run = (program: string, ...words: string[]) => windows.run(program, words, session);
  // The pattern begins with a drive letter, so it matches the command lines of Windows programs
  // but not that of the shell which runs this search. `pgrep` fails if it finds nothing; `|| true`
  // makes that an empty answer.
  const runs = async (program: string) => (await windows.asRoot(`pgrep -f '^[A-Z]:.*${program}' || true`)) !== '';
  const box = "xdotool search --onlyvisible --name 'Quorvel Setup'";
  // Needs a machine that was booted with a screen; otherwise there is no display to name.
  const onScreen = (command: string) => windows.asRoot(`export DISPLAY=${windows.screen}; ${command}`);
  const isOpen = () => runs('quorvel.exe');

  return {
    run,
    isOpen,
    installerRuns: () => runs('setup.exe'),
    has: (path: string) => existsSync(windows.drive(path)),
    data: windows.drive(DATA),
    // Comes from the disk, so it can be asked while Quorvel is closed.
    installedVersion: () => JSON.parse(readFileSync(windows.drive(`${PROGRAMS}/package.json`), 'utf8')).version,
    /** As a double click on the file would; silently, since nobody sees its windows here. */
    install: (file: string, ...words: string[]) => run(`Z:${file.replaceAll('/', '\\')}`, '/S', ...words),
    gatewayRuns: () => runs('pythonw.exe'),
    /** From when the file is there until `release` is called. */
    async hold(path: string) {
      const signs = '/tmp/held';
      const sign = (name: string) => windows.path(`${signs}/${name}`);
      // Signs of an earlier hold must go: an old `release` would end the new scanner at once, and
      // an old `ready` or `held` would end the waiting too early.
      rmSync(sign(''), { recursive: true, force: true });
      mkdirSync(sign(''));
      // Runs on beside the trial until it is released. `windows.run` kills it after PATIENCE_MS,
      // so no hold can last longer than that.
      const ended = windows.run(`Z:${nodeForWindows().replaceAll('/', '\\')}`, ['/opt/wine/hold.cjs'], {
        FILE: dos(path),
        SIGNS: signs,
      });
      await until('the scanner runs', () => existsSync(sign('ready')));
      return {
        begins: () => until('the file is held', () => existsSync(sign('held'))),
        // Waits for the scanner's end as well, since the file is closed only when its process
        // exits.
        async release() {
          writeFileSync(sign('release'), '');
          await ended;
        },
      };
    },
    seesBox: () => until('an installer asks something', async () => (await onScreen(`${box} || true`)) !== ''),
    /** In that box. */
    press: (key: 'Return' | 'Escape') => onScreen(`${box} windowfocus --sync; xdotool key ${key}`),
    // `-9` gives the installer no chance to tidy up, as in a power cut.
    killInstaller: () => windows.asRoot("kill -9 $(pgrep -f '^[A-Z]:.*setup.exe')"),
    /** Runs what Windows would run at the next log-on, which Wine does for the machine alone. */
    async logOnAgain() {
      // Takes the first entry only. From `REG_SZ "C:\a b\c.exe" /X /Y` come the program `C:\a
      // b\c.exe` and the words `/X` and `/Y`; a word with a space in it would be torn apart.
      const [, program, words] = /REG_SZ\s+"(.+)" (.*)/.exec(await run('reg', 'query', AT_LOG_ON)) ?? [];
      assert.ok(program && words, 'something is left to do');
      // Deleted before it runs, as Windows does with RunOnce, so an entry that the program itself
      // makes is kept.
      await run('reg', 'delete', AT_LOG_ON, '/va', '/f');
      await run(program, ...words.trim().split(' '));
    },
    remove: (folder = PROGRAMS) => run(dos(`${folder}/uninstall.exe`), '/S'),
    async startFromMenu(): Promise<Page> {
      await run('start', dos(MENU_ENTRY));
      return findWindow(port);
    },
    ...goingFrom(port, isOpen),
  };
}
