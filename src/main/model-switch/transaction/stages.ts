import type { ModelChangeStage } from '../../../shared/models/model-change.ts';

type StageResult<Value> =
  | { kind: 'done'; value: Value }
  | { kind: 'failed'; error: unknown }
  /** The operation goes on; `settled` never rejects. */
  | { kind: 'late'; settled: Promise<unknown> };

/** Runs the stages of one change against one deadline, and notes what each took. */
export function createStages(deadline: number) {
  const begun = Date.now();
  const timings: Record<string, number> = {};
  let present = { stage: 'preflight' as ModelChangeStage, since: begun };

  function enter(stage: ModelChangeStage): void {
    const now = Date.now();
    timings[present.stage] = (timings[present.stage] ?? 0) + now - present.since;
    present = { stage, since: now };
  }

  /** An operation that needn't wait is done also after the deadline. */
  async function waitForForeground<Value>(
    stage: ModelChangeStage,
    operation: () => Value | Promise<Value>,
  ): Promise<StageResult<Value>> {
    enter(stage);
    const settled = Promise.try(operation).then(
      (value): StageResult<Value> => ({ kind: 'done', value }),
      (error): StageResult<Value> => ({ kind: 'failed', error }),
    );
    const late = Promise.withResolvers<StageResult<Value>>();
    const timer = setTimeout(() => late.resolve({ kind: 'late', settled }), Math.max(0, deadline - Date.now()));
    return Promise.race([settled, late.promise]).finally(() => clearTimeout(timer));
  }

  return {
    enter,
    waitForForeground,
    reached: () => present.stage,
    timings(): Record<string, number> {
      enter(present.stage);
      return { ...timings, total: Date.now() - begun };
    },
  };
}
