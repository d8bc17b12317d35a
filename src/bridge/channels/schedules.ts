/*
 * Declares the requests that list, create, pin, pause, resume, trigger and remove scheduled jobs,
 * most of which answer with a `CronResult`.
 */
import type { CronDeliveryTarget, CronJob, CronResult } from '../../shared/engine/schedules.ts';
import type { ModelRoute } from '../../shared/models/model-route.ts';
import { call } from '../channel.ts';

/**
 * Gives the channels that need nothing but a job one common signature, the id and then an optional
 * profile. A change here changes all four of them.
 */
const jobAction = () => call<[jobId: string, profile?: string], CronResult>();

export const scheduleChannels = {
  'list-cron-jobs': call<[includeDisabled?: boolean, profile?: string], CronJob[]>(),
  'list-cron-delivery-targets': call<[profile?: string], CronDeliveryTarget[]>(),
  'create-cron-job': call<
    [schedule: string, prompt?: string, name?: string, deliver?: string, profile?: string, route?: ModelRoute],
    CronResult
  >(),
  'pin-cron-job-model': call<[jobId: string, route: ModelRoute, profile?: string], CronResult>(),
  'remove-cron-job': jobAction(),
  'pause-cron-job': jobAction(),
  'resume-cron-job': jobAction(),
  /** Answers when the run has ended, however long it takes. */
  'trigger-cron-job': jobAction(),
};
