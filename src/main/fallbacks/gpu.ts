import { constants } from 'node:os';
import type { GpuOffCause, GpuPreference, GpuStatus } from '../../shared/gpu.ts';
import { fieldsOf } from '../../shared/record.ts';
import { type FallbackHost, noteFile } from './host.ts';
import { type GoneChild, isGpuChild, isSwitchedOn } from './sandbox-rules.ts';

const GPU_FLAG_TTL_MS = 24 * 60 * 60 * 1000;
const { SIGHUP, SIGINT, SIGKILL, SIGTERM } = constants.signals;

/** A process that somebody ended, as each log-out does, says nothing about the driver. */
const crashed = ({ exitCode }: GoneChild, platform: NodeJS.Platform) =>
  exitCode !== 0 && (platform === 'win32' || ![SIGHUP, SIGINT, SIGKILL, SIGTERM].includes(exitCode));

/** Hardware acceleration is decided once for a run: the browser takes it from its command line. */
export function createGpuFallback(host: FallbackHost) {
  const { app } = host;
  const flag = noteFile(host, 'gpu-crash.json');
  const preference = noteFile(host, 'gpu-preference.json');
  let bootPreference: GpuPreference = 'auto';
  let offBecause: GpuOffCause | null = null;

  const getGpuPreference = (): GpuPreference => (fieldsOf(preference.read()).mode === 'off' ? 'off' : 'auto');
  const isGpuDisabled = () => offBecause !== null;

  function causeAtThisStart(): GpuOffCause | null {
    if (isSwitchedOn(host.env.OSTREL_DISABLE_GPU)) return 'environment';
    if (bootPreference === 'off') return 'preference';
    // Either way: a clock that was set back must not make the day last for years.
    const sinceCrash = Math.abs(Date.now() - Number(fieldsOf(flag.read()).crashedAt));
    return sinceCrash < GPU_FLAG_TTL_MS ? 'crash' : null;
  }

  function setGpuPreference(mode: GpuPreference): void {
    preference.write({ mode: mode === 'off' ? 'off' : 'auto' });
    if (mode !== 'off') flag.remove();
  }

  return {
    /** Before the browser starts. */
    applyGpuPreferences(): void {
      bootPreference = getGpuPreference();
      offBecause = causeAtThisStart();
      if (!offBecause) return;
      app.addSwitch('disable-gpu');
      // With nothing left to fall back on, the browser would close the window at the third death of that process.
      app.addSwitch('disable-gpu-process-crash-limit');
      // Else the office gets no WebGL at all. It is the window's only frame, and foreign pages don't get this switch.
      app.addSwitch('enable-unsafe-swiftshader');
      console.info(`[gpu] hardware acceleration is off (${offBecause})`);
    },

    /** The browser starts another GPU process by itself, so this run goes on; the next ones do without. */
    installGpuCrashGuard(relaunchesForSandbox: (child: GoneChild) => boolean): void {
      app.onChildGone((child) => {
        if (relaunchesForSandbox(child) || isGpuDisabled() || !isGpuChild(child) || !crashed(child, host.platform))
          return;
        console.error(`[gpu] the GPU process crashed (exit=${child.exitCode}); no acceleration for a day`);
        try {
          flag.write({ crashedAt: Date.now() });
        } catch (error) {
          console.warn('[gpu] the crash was not noted:', error);
        }
      });
    },

    status: (): GpuStatus => ({ offBecause, preference: getGpuPreference() }),
    setGpuPreference,

    reenableAndRestart(): void {
      setGpuPreference('auto');
      app.relaunch();
      app.quit();
    },
  };
}
