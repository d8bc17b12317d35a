import { JOB_IN_DOUBT } from '../../shared/engine/schedules.ts';

/** For a job that has left: when its line breaks before the answer, nobody knows whether it was made. */
export const orInDoubt = <Result>(sent: Promise<Result>): Promise<Result> =>
  sent.catch((error) => {
    throw ['unreachable', 'timeout'].includes(error.code) ? new Error(JOB_IN_DOUBT, { cause: error }) : error;
  });
