import { JOB_IN_DOUBT } from '../../shared/engine/schedules.ts';

/** What a proxy says when it has lost the engine. */
const LOST_BEHIND_PROXY = [502, 504];

/** For a job that has left: when its line breaks before the answer, nobody knows whether it was made. */
export const orInDoubt = <Result>(sent: Promise<Result>): Promise<Result> =>
  sent.catch((error) => {
    const isLost = ['unreachable', 'timeout'].includes(error.code) || LOST_BEHIND_PROXY.includes(error.statusCode);
    throw isLost ? new Error(JOB_IN_DOUBT, { cause: error }) : error;
  });
