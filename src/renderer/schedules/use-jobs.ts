import { useEffect, useMemo, useRef, useState } from 'react';
import type { ConnectionMode } from '../../shared/engine/connection.ts';
import type { CronDeliveryTarget, CronJob } from '../../shared/engine/schedules.ts';
import { useI18n } from '../i18n/index.ts';
import { platformName } from '../messaging/index.ts';
import { useLatest } from '../use-latest.ts';
import { usePolling } from '../use-polling.ts';

const REFRESH_MS = 5000;

const nextRun = (job: CronJob) => (job.state === 'active' && Date.parse(job.next_run_at ?? '')) || Number.MAX_VALUE;

export interface JobsView {
  /** The next to run leads. Absent until they were read once; a failed read keeps the last ones. */
  jobs?: CronJob[];
  jobsLoadFailed?: boolean;
  /** Absent until the first answer. */
  targets?: CronDeliveryTarget[];
  targetsLoadFailed?: boolean;
  mode?: ConnectionMode;
  /** Absent where it isn't Quorvel's to start. */
  gatewayStopped?: boolean;
}

/** The profile's jobs, followed while the page is in front: the gateway and the command line change them too. */
export function useJobs(profile: string, visible: boolean) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const [view, setView] = useState<JobsView>({});
  const [beginJobs, beginTargets, beginGateway] = [useLatest(), useLatest(), useLatest()];
  const unread = () => undefined; // the view says what is missing
  /** When each was to run next as it was first seen: while the page is in front, "Pause" moves no row from under the pointer. */
  const places = useRef(new Map<string, number>());
  useEffect(() => {
    if (visible) places.current.clear();
  }, [visible]);

  function inOrder(jobs: CronJob[]): CronJob[] {
    const known = places.current;
    places.current = new Map(jobs.map((job) => [job.id, known.get(job.id) ?? nextRun(job)]));
    const place = ({ id }: CronJob) => places.current.get(id) ?? 0;
    return jobs.toSorted((one, other) => place(one) - place(other));
  }

  async function loadJobs(): Promise<void> {
    const isNewest = beginJobs();
    const [jobs, connection] = await Promise.all([
      api.listCronJobs(true, profile).catch(unread),
      api.getConnectionConfig().catch(unread),
    ]);
    if (!isNewest()) return;
    const ordered = jobs && inOrder(jobs);
    setView((old) => ({
      ...old,
      jobs: ordered ?? old.jobs,
      jobsLoadFailed: !jobs,
      mode: connection?.mode,
    }));
  }

  /** Apart from the jobs, which needn't wait for an engine to start. */
  async function loadTargets(): Promise<void> {
    const isNewest = beginTargets();
    const targets = await api.listCronDeliveryTargets(profile).catch(unread);
    if (!isNewest()) return;
    setView((old) => ({ ...old, targets: targets ?? [], targetsLoadFailed: !targets }));
  }

  /** Apart, too: it may have been started on another page, and an engine's command that lists the jobs takes its time. */
  async function loadGateway(): Promise<void> {
    const isNewest = beginGateway();
    const gatewayStopped = await api.isGatewayStopped(profile).catch(unread);
    if (isNewest()) setView((old) => ({ ...old, gatewayStopped }));
  }

  usePolling(loadGateway, REFRESH_MS, visible);
  usePolling(loadJobs, REFRESH_MS, visible);
  usePolling(loadTargets, 12 * REFRESH_MS, visible);
  // The engine has English names only; the page that connects the messengers has the user's.
  const targets = useMemo(() => view.targets?.map((it) => ({ ...it, name: platformName(it, t) })), [view.targets, t]);
  const reload = () => Promise.all([loadGateway(), loadJobs(), loadTargets()]);
  return { view: { ...view, targets }, loadGateway, loadJobs, loadTargets, reload };
}
