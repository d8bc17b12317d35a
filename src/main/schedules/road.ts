import type { CronJob, CronResult } from '../../shared/engine/schedules.ts';
import type { ModelRoute } from '../../shared/models/model-route.ts';

interface NewJob {
  schedule: string;
  prompt?: string;
  name?: string;
  deliver?: string;
  route?: ModelRoute;
}

/** One way to the jobs of one profile. What doesn't succeed throws. */
export interface CronRoad {
  list(includeDisabled: boolean): Promise<CronJob[]>;
  create(job: NewJob): Promise<void>;
  pin(jobId: string, route: ModelRoute): Promise<void>;
  change(action: 'remove' | 'pause' | 'resume', jobId: string): Promise<void>;
  run(jobId: string): Promise<CronResult>;
}
