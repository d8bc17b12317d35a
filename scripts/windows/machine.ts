/**
 * A Windows for trials: Wine in a clean Debian, where Node for Windows runs the application. Browser, Python, PowerShell
 * and a few of the system's own programs are stand-ins (`wine/`), which have Linux' programs do the work.
 */
import { spawn } from 'node:child_process';
import { cpSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { bootSystem, makeCleanDebian, outputOf } from '../package/trial/system.ts';

/** Wine 10, the first that runs Node 26. */
const DEBIAN = 'trixie';
const WINE = ['wine', 'wine64', 'gcc-mingw-w64-x86-64-win32'];
const ENGINE = ['python3-venv', 'python3-fastapi', 'python3-uvicorn', 'python3-websockets', 'python3-yaml'];
const PACKAGES = [...WINE, 'chromium', 'procps', ...ENGINE, 'python3-psutil'];

/** For one program, on a busy machine. */
const PATIENCE_MS = 120_000;

export type Windows = Awaited<ReturnType<typeof bootWindows>>;

/**
 * Boots what an earlier trial left in `folder`, or makes it. Each shared folder has its own path on drive Z: there. Only
 * with a screen do windows of Windows' own come up.
 */
export async function bootWindows(folder: string, shared: string[], withScreen = false) {
  const isMade = existsSync(join(folder, 'opt/wine/fresh/user.reg'));
  if (!isMade) await makeCleanDebian(folder, DEBIAN);
  const system = await bootSystem(folder);
  for (const path of shared) await system.share(path);
  cpSync(join(import.meta.dirname, 'wine'), system.path('/opt/wine'), { recursive: true });
  if (isMade) await system.asRoot('/opt/wine/new-user.sh');
  else {
    await system.install(...PACKAGES);
    await system.asRoot('/opt/wine/set-up.sh');
  }
  const session: Record<string, string> = {};
  if (withScreen) {
    await system.install('xvfb', 'xdotool');
    session.SCREEN = await system.startScreen();
    await system.asRoot('/opt/wine/show-windows.sh');
  }
  return {
    ...system,
    screen: session.SCREEN,
    drive: (path: string) => system.path(`/root/.wine/drive_c/${path}`),
    /** What stands before a Windows program. That one gets the caller's environment, and ends with its caller. */
    program: system.enter('/opt/wine/run'),
    /** Answers what the program wrote, once it has ended. */
    run(program: string, words: string[], env: Record<string, string> = {}): Promise<string> {
      const [enter, ...inside] = system.enter('/opt/wine/run', program, ...words);
      return outputOf(
        spawn(enter, inside, {
          env: { PATH: process.env.PATH, ...session, ...env },
          timeout: PATIENCE_MS,
          killSignal: 'SIGKILL',
        }),
        program,
      );
    },
  };
}
