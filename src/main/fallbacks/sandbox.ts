import { win32 } from 'node:path';
import { type FallbackHost, noteFile } from './host.ts';
import {
  buildIcaclsGrantArgs,
  buildNoSandboxRelaunchArgs,
  decideWindowsSandboxLaunch,
  type FallbackReason,
  fallbackMarker,
  type GoneChild,
  markerAfterSuccessfulBoot,
  parseSandboxMarker,
  shouldRelaunchForGpuSandboxCrash,
} from './sandbox-rules.ts';

const WINDOWS_SANDBOX_MARKER_FILENAME = 'windows-sandbox-fallback.json';

/** Does nothing off Windows. */
export function createSandboxFallback(host: FallbackHost) {
  const { app } = host;
  const applies = host.platform === 'win32';
  const file = noteFile(host, WINDOWS_SANDBOX_MARKER_FILENAME);
  /** Why this process, or the one that it is about to start, runs without the sandbox. */
  let fallback: FallbackReason | undefined;

  /** Sandboxed processes run as members of this group, and die where they may not read their own program. */
  async function grantAllApplicationPackagesAcl(folder: string): Promise<void> {
    try {
      await host.run('icacls', buildIcaclsGrantArgs(folder));
      console.info(`[sandbox] granted ALL APPLICATION PACKAGES RX on ${folder}`);
    } catch (error) {
      console.warn(`[sandbox] ACL grant failed on ${folder}: ${(error as Error).message}`);
    }
  }

  return {
    /** Before the browser starts. Rejects when the marker can't be written. */
    async applyWindowsSandboxFallback(): Promise<void> {
      if (!applies) return;
      const marker = parseSandboxMarker(file.read());
      if (marker && marker.state !== 'ok') await grantAllApplicationPackagesAcl(win32.dirname(app.executable));
      const { enable, reason, nextMarker } = decideWindowsSandboxLaunch({ ...host, version: app.version }, marker);
      if (enable) {
        fallback = nextMarker.reason ?? 'boot-loop';
        app.addSwitch('no-sandbox'); // also when it stands among our own arguments: the browser doesn't see those
        if (reason !== 'already-enabled') console.warn(`[sandbox] launching with --no-sandbox (${reason})`);
      }
      file.write(nextMarker);
    },

    markWindowsSandboxBootSucceeded(): void {
      if (!applies) return;
      try {
        file.write(markerAfterSuccessfulBoot(fallback, app.version));
      } catch (error) {
        console.warn('[sandbox] could not clear boot marker:', error);
      }
    },

    /** True when this process ends now, and another one follows it. */
    relaunchForWindowsSandboxCrashIfNeeded(child: GoneChild): boolean {
      if (!applies || fallback || !shouldRelaunchForGpuSandboxCrash(child)) return false;
      fallback = 'gpu-breakpoint';
      console.error(
        `[sandbox] GPU child died with STATUS_BREAKPOINT (exit=${child.exitCode}); relaunching with --no-sandbox`,
      );
      try {
        file.write(fallbackMarker(fallback, app.version));
      } catch {
        // The successor's own argument tells it the same.
      }
      app.relaunch(buildNoSandboxRelaunchArgs(host.argv.slice(1)));
      app.exit(0);
      return true;
    },
  };
}
