/**
 * What a start does without, so that the window comes up on a machine whose sandbox or graphics driver fails.
 *
 * - Without the GPU for a day after its process crashed, and always with `OSTREL_DISABLE_GPU=1`.
 * - On Windows without the sandbox after two starts that showed no window, or with `QUORVEL_DISABLE_SANDBOX=1`.
 */
import { createGpuFallback } from './gpu.ts';
import type { FallbackHost } from './host.ts';
import { createSandboxFallback } from './sandbox.ts';

export { thisMachine } from './host.ts';

/** Before the browser starts: it gives it its switches. */
export async function applyFallbacks(host: FallbackHost) {
  const sandbox = createSandboxFallback(host);
  const gpu = createGpuFallback(host);
  await sandbox.applyWindowsSandboxFallback();
  gpu.applyGpuPreferences();
  gpu.installGpuCrashGuard(sandbox.relaunchForWindowsSandboxCrashIfNeeded);
  return {
    windowShown: sandbox.markWindowsSandboxBootSucceeded,
    handlers: {
      'get-gpu-status': gpu.status,
      'set-gpu-preference': gpu.setGpuPreference,
      'reenable-gpu': gpu.reenableAndRestart,
    },
  };
}

export type Fallbacks = Awaited<ReturnType<typeof applyFallbacks>>;
