/** The start-up, step by step, in the log: where it stood when something failed, and where the time went. */
export function createStageLog() {
  let stage = 'main-start';
  let startedAt: number | undefined;

  function write(text: string): void {
    startedAt ??= performance.now();
    console.warn('[MAIN START]', { stage: text, elapsedMs: Math.max(0, Math.floor(performance.now() - startedAt)) });
  }

  return {
    /** The start-up has come to this step. */
    enter(next: string): void {
      stage = next;
      write(next);
    },
    /** Worth a line, but the start-up stands where it stood. */
    note: write,
    /** Something failed; the line names the step in which it did. */
    fail: (failure: string) => write(`${stage}:${failure}`),
  };
}

export type StageLog = ReturnType<typeof createStageLog>;
