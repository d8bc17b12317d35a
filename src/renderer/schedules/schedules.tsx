/*
 * Draws the page of scheduled jobs: the list or its empty state, the dialog for a new task, and a
 * banner for a failed load or a stopped gateway. `useJobs` supplies the data and a separate loader
 * for each part, so a row rereads only the jobs or the targets while the refresh button rereads
 * through `reload`. After a creation the page remembers the earlier jobs until the new one
 * appears, then scrolls to it.
 */
import { useEffect, useRef, useState } from 'react';
import type { CronJob } from '../../shared/engine/schedules.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { joined, useI18n } from '../i18n/index.ts';
import { startGateway } from '../messaging/index.ts';
import {
  Banner,
  Button,
  Empty,
  IconButton,
  isCovered,
  KEEPS_FOCUS,
  LoadFailure,
  mayTakeFocusLater,
  PageFrame,
} from '../ui/index.ts';
import { CreateDialog } from './create-dialog.tsx';
import { JobRow } from './job-row.tsx';
import { useJobs } from './use-jobs.ts';
import './schedules.css';

export function Schedules({ profile, visible }: { profile: string; visible: boolean }) {
  const { t } = useI18n();
  const { view, loadGateway, loadJobs, loadTargets, reload } = useJobs(profile, visible);
  const [showCreate, setShowCreate] = useState(false);
  const { jobs, jobsLoadFailed } = view;
  const list = useRef<HTMLDivElement>(null);
  // The jobs from before the creation, and whether the new row may take the focus once it is
  // there.
  const [created, setCreated] = useState<{ before: CronJob[]; mayTakeFocus(): boolean }>();

  // Somewhere in a long list nobody would see the new task, and create it again.
  useEffect(() => {
    // Finds the first id that wasn't there before: with 1 and 2 known, a list of 1, 3, 2 gives 1.
    // With nothing created it gives -1, and no row is found.
    const at = jobs?.findIndex(({ id }) => created?.before.every((it) => it.id !== id)) ?? -1;
    // The index fits only as long as each job adds exactly one child to the list.
    const row = list.current?.children[at]?.querySelector<HTMLElement>('.hit');
    if (!created || !row || !visible) return;
    // Cleared before scrolling, so later reloads don't pull the page back to this row.
    setCreated(undefined);
    row.scrollIntoView({ block: 'center' });
    if (created.mayTakeFocus() && !isCovered()) row.focus({ focusVisible: true });
  }, [jobs, created, visible]);

  // Without `before` the dialog just closes. With it, the focus is judged from this moment on, as
  // the row may come later.
  function closeDialog(before?: CronJob[]) {
    setShowCreate(false);
    if (before) setCreated({ before, mayTakeFocus: mayTakeFocusLater() });
  }

  return (
    <PageFrame
      className={KEEPS_FOCUS}
      title={t('schedules.title')}
      description={joined(t('schedules.gatewayRequired'), view.mode === 'local' && t('gateway.waitsForOpening'))}
      loading={!jobs && !jobsLoadFailed}
      actions={
        <>
          <IconButton icon="refresh" label={t('schedules.refresh')} onClick={reload} />
          <Button kind="primary" icon="plus" onClick={() => setShowCreate(true)}>
            {t('schedules.newTask')}
          </Button>
        </>
      }
      banner={
        jobsLoadFailed ? (
          <LoadFailure onRetry={reload}>{t('schedules.loadFailed')}</LoadFailure>
        ) : (
          <GatewayStopped stopped={view.gatewayStopped} profile={profile} reload={loadGateway} />
        )
      }
    >
      {jobs?.length === 0 && (
        <Empty icon="clock" title={t('schedules.empty')}>
          {t('schedules.emptyHint')}
          <Button onClick={() => setShowCreate(true)}>{t('schedules.firstTask')}</Button>
        </Empty>
      )}
      {jobs && jobs.length > 0 && (
        <div ref={list} className="list">
          {jobs.map((job) => (
            <JobRow
              key={job.id}
              job={job}
              view={view}
              profile={profile}
              reload={loadJobs}
              onRecipientChosen={loadTargets}
            />
          ))}
        </div>
      )}
      {showCreate && <CreateDialog profile={profile} view={view} reload={reload} onClose={closeDialog} />}
    </PageFrame>
  );
}

interface GatewayStoppedProps {
  /**
   * Undefined until it is known, which shows no banner.
   */
  stopped?: boolean;
  profile: string;
  reload(): Promise<unknown>;
}

/** Also there while its own start is under way, whose failure it tells. */
function GatewayStopped({ stopped, profile, reload }: GatewayStoppedProps) {
  const { t } = useI18n();
  const [starting, setStarting] = useState(false);
  const [error, setError] = useState('');

  async function start() {
    setError('');
    setError(await startGateway(profile, t));
    // Read again after a failure too, so the banner follows the gateway's actual state.
    await reload();
  }

  if (!stopped && !starting) {
    // Drops an old failure once the gateway runs, so the next stop begins with the plain message.
    // The check matters: setting state in every render would never settle.
    if (error) setError('');
    return null;
  }
  return (
    <Banner
      tone={error ? 'bad' : 'warn'}
      actions={
        <Button size="small" busy={starting} onClick={() => whileBusy(setStarting, start)}>
          {t('schedules.startGateway')}
        </Button>
      }
    >
      {error || t('schedules.gatewayStopped')}
    </Banner>
  );
}
