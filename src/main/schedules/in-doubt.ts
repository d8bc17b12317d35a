import { saysNothingOfOutcome } from '../../shared/engine/remote-failure.ts';
import { type CronResult, JOB_IN_DOUBT } from '../../shared/engine/schedules.ts';

/** For a job that has left: when its line breaks before the answer, nobody knows whether it was made. */
export const orInDoubt = <Result>(sent: Promise<Result>): Promise<Result> =>
  sent.catch((error) => {
    throw saysNothingOfOutcome(error.code) ? new Error(JOB_IN_DOUBT, { cause: error }) : error;
  });

/** A run goes on where the job is, whether somebody waits for its end or not. */
export const orUnheard = (run: Promise<CronResult>): Promise<CronResult> =>
  run.catch((error) => {
    if (saysNothingOfOutcome(error.code)) return { success: false, outcome: 'unheard' };
    throw error;
  });
