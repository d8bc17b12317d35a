import type { App } from '../../platform/types.ts';

export interface CleanupStep {
  name: string;
  run(): unknown;
  /** The next step begins when this one has ended; it limits its own time. */
  awaited?: boolean;
}

const unverified = (name: string, error: unknown) => console.error('[MAIN QUIT] Cleanup unverified:', name, error);

/** Holds the first request to quit back until the steps have run, each whatever became of the others. */
export function createQuitCleanup(app: Pick<App, 'onQuit' | 'quit'>, steps: CleanupStep[]) {
  let started = false;
  let complete = false;

  async function cleanUp(): Promise<void> {
    for (const { name, run, awaited } of steps) {
      try {
        const running = run();
        if (awaited) await running;
      } catch (error) {
        unverified(name, error);
      }
    }
    complete = true;
    app.quit();
  }

  return {
    /** From the first request on, nothing new may be started. */
    quitting: () => started,
    install(): void {
      app.onQuit((request) => {
        if (complete) return;
        request.hold();
        if (started) return;
        started = true;
        void cleanUp();
      });
    },
  };
}
