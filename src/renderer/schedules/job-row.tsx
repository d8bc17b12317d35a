/*
 * Draws one scheduled job as a disclosure: a summary with its timing and recipients, and inside it
 * the facts, the banner for the latest action, and the buttons. Pause, resume, run and delete go
 * through `act`, which sends the request, has the jobs read again and turns a failure into the
 * banner. For a change of model the row only fetches the current route and leaves the rest to
 * ModelDialog. What the list tells arrives as props, while the row itself keeps just the marks of
 * its own requests, the fetched route and the notice. LastRunNote adds at most one remark to the
 * summary.
 */
import { useState } from 'react';
import { type CronJob, type CronResult, RUN_CUT_OFF } from '../../shared/engine/schedules.ts';
import type { ModelRoute } from '../../shared/models/model-route.ts';
import { textOf } from '../../shared/record.ts';
import { taskFailure } from '../chat/index.ts';
import { useI18n } from '../i18n/index.ts';
import { formatMoment } from '../moment.ts';
import { providerLabelKey } from '../providers/index.ts';
import { refusalOf } from '../refusal.ts';
import { Badge, Banner, Button, Disclosure, Facts, type Tone, toast, useConfirm } from '../ui/index.ts';
import { raise } from '../window-events.ts';
import { currentRoute } from './current-route.ts';
import { deliveryFailure, messengerOff, messengersOf, targetName } from './delivery.ts';
import { ModelDialog } from './model-dialog.tsx';
import { JobRecipient } from './recipient-field.tsx';
import { describeSchedule, isOtherClock } from './schedule-text.ts';
import type { JobsView } from './use-jobs.ts';

/**
 * An outcome finds its banner's tone here and its words under `schedules.run.` plus the same name,
 * so a new outcome needs both. `as const` keeps the tones from widening to plain strings.
 */
const RUN_TONES = {
  succeeded: 'ok',
  failed: 'bad',
  skipped: 'warn',
  queued: 'info',
  stopped: 'info',
  unheard: 'info',
  unconfirmed: 'warn',
} as const;

interface JobRowProps {
  job: CronJob;
  view: JobsView;
  profile: string;
  /**
   * Awaited by `act` and by the model dialog, so the jobs are read anew before either of them
   * finishes.
   */
  reload(): Promise<unknown>;
  onRecipientChosen(): void;
}

/** A job with its own actions: a run may take an hour, and holds up nothing else. */
export function JobRow({ job, view, profile, reload, onRecipientChosen }: JobRowProps) {
  const { t, locale } = useI18n();
  const api = window.ostrelAPI;
  const [confirm, question] = useConfirm();
  // Held apart from `running`: this one blocks pause, model change and delete while a short
  // request is out, whereas a long run leaves them usable.
  const [busy, setBusy] = useState(false);
  const [running, setRunning] = useState(false);
  /** With `lastRun` it holds only until the list tells of a later one. */
  const [notice, setNotice] = useState<{ tone: Tone; text: string; lastRun?: string }>();
  // Empty for a job that never ran, so it can still be compared: a notice that noted '' stays
  // until a first run is listed.
  const lastRun = job.last_run_at ?? '';
  const [newRoute, setNewRoute] = useState<ModelRoute>();
  const fail = (text?: string) => setNotice({ tone: 'bad', text: text || t('common.errorMessage') });

  // `mark` sets the flag that shows this request as under way. A rejected call becomes an ordinary
  // failed result, so the steps after it are the same for both.
  async function act(request: typeof api.pauseCronJob, mark: (on: boolean) => void): Promise<CronResult> {
    mark(true);
    setNotice(undefined);
    const result: CronResult = await request(job.id, profile).catch((failure) => ({
      success: false,
      error: refusalOf(failure),
    }));
    // Done after a failure too, and before the mark goes, so that the buttons don't come back
    // while the row still shows the state from before the request.
    await reload();
    mark(false);
    if (!result.success) fail(result.error);
    return result;
  }

  const result = textOf(job.latest_execution?.session_id);
  const paused = job.state === 'paused';
  const runs = running || job.latest_execution?.status === 'running'; // the gateway or a command may have begun it
  /** What was begun here ends with the job; the gateway's own runs don't. */
  const mayOutlive = runs && !running && view.mode === 'local';

  async function runNow() {
    const result = await act(api.triggerCronJob, setRunning);
    // A failed request may still carry an outcome, such as `unheard`. Its notice then replaces the
    // one that `act` has just set; without an outcome the text from `act` stays.
    const outcome = result.success ? 'succeeded' : result.outcome;
    if (!outcome) return;
    const told = { tone: RUN_TONES[outcome], text: t(`schedules.run.${outcome}`) };
    // `lastRun` is the value from the render in which the click fell, not what `act` has reloaded
    // since. If it was 09:00 and the list later tells of 10:00, the two differ and the banner
    // goes. The other outcomes carry no `lastRun`, so they stay until another action clears or
    // replaces them.
    setNotice({ ...told, ...(outcome === 'unheard' && { lastRun }) });
  }

  async function remove() {
    // `bdi` keeps a name in a right-to-left script from reordering the text around it.
    const text = (
      <div>
        <p className="cut">
          <strong>
            <bdi>{job.name}</bdi>
          </strong>
        </p>
        <p>{t('schedules.deleteConfirmText')}</p>
        {mayOutlive && <p>{t('schedules.gatewayFinishes')}</p>}
      </div>
    );
    const asked = { title: t('schedules.deleteTaskTitle'), text };
    if (await confirm({ ...asked, confirmLabel: t('schedules.delete'), danger: true }))
      await act(api.removeCronJob, setBusy);
  }

  // Only looks up the route and opens the dialog with it; the job stays as it is until the change
  // is confirmed there.
  async function handleRequestModelChange() {
    setNotice(undefined);
    try {
      const route = await currentRoute(profile, view.mode);
      if (route) setNewRoute(route);
      else fail(t('schedules.modelRouteUnavailable'));
    } catch (failure) {
      fail(refusalOf(failure) || t('schedules.pinFailed'));
    }
  }

  /** Under the name that it has in the lists. */
  async function openResult() {
    const found = await api.followSessions([result], profile).catch(() => undefined); // The chat will say why.
    // A failed lookup leaves `found` undefined and still opens the conversation; only a reply that
    // lists no session counts as gone.
    if (found?.length === 0) return toast(t('schedules.resultGone'), { tone: 'warn' });
    raise('conversation:open', { sessionId: result, title: found?.[0]?.session.title || job.name });
  }

  const isRemote = view.mode === 'remote';
  const summary = (
    <span className="job-summary">
      <span className="fill">
        <bdi className={job.state === 'active' ? undefined : 'soft'}>{job.name}</bdi>{' '}
        {job.state !== 'active' && <Badge>{t(`schedules.${job.state}`)}</Badge>}{' '}
        {runs && <Badge tone="accent">{t('schedules.running')}</Badge>}
        <span className="note soft">
          {describeSchedule(job.schedule, t) ?? <span className="code">{job.schedule}</span>}
          {' · '}
          {job.deliver.map((id) => targetName(id, view, t)).join(', ')}
          {view.mode !== 'local' && job.next_run_at && isOtherClock(job.next_run_at) && ` · ${t('schedules.farClock')}`}
        </span>
        <LastRunNote job={job} view={view} />
      </span>
      {job.state === 'active' && job.next_run_at && (
        <time className="note soft num" dateTime={job.next_run_at} data-tip={t('schedules.nextRun')}>
          {formatMoment(job.next_run_at, locale)}
        </time>
      )}
    </span>
  );
  // Rows with an empty value are dropped when drawn, so a job without skills or a past run has no
  // such line. For the count, 3 completed of 5 gives "3 / 5"; without a limit the empty array
  // vanishes in `flat` and "3" is left.
  const facts = [
    [
      t('schedules.model'),
      job.model
        ? [job.model, job.provider && t(providerLabelKey(job.provider))].filter(Boolean).join(' · ')
        : t('schedules.modelUnpinned'),
    ],
    [t('schedules.lastRun'), job.last_run_at && formatMoment(job.last_run_at, locale)],
    [t('schedules.runCount'), job.repeat && [job.repeat.completed, job.repeat.times ?? []].flat().join(' / ')],
    [t('schedules.skills'), job.skills.join(', ')],
    [t('schedules.taskId'), job.id],
  ] as const;

  // A notice without `lastRun` is compared with the row's own value and therefore passes. A
  // completed job gets neither pause nor resume, but can still be deleted.
  return (
    <Disclosure summary={summary} className="job">
      <p className="soft job-prompt">{job.prompt}</p>
      <Facts facts={facts.filter(([, value]) => value)} />
      {messengersOf(job.deliver, view).map((it) => (
        <JobRecipient key={it.id} target={it} profile={profile} onChosen={onRecipientChosen} fail={fail} />
      ))}
      {notice && (notice.lastRun ?? lastRun) === lastRun && <Banner tone={notice.tone}>{notice.text}</Banner>}
      <div className="ends">
        {/* What another machine says of a run outlives its process, and would hold up the next one. */}
        <Button
          size="small"
          icon="play"
          busy={running || (runs && view.mode === 'local')}
          disabled={isRemote}
          onClick={runNow}
        >
          {t('schedules.triggerNow')}
        </Button>
        {job.state !== 'completed' && (
          <Button
            size="small"
            icon={paused ? 'undo' : 'pause'}
            busy={busy}
            onClick={() => act(paused ? api.resumeCronJob : api.pauseCronJob, setBusy)}
          >
            {t(paused ? 'schedules.resume' : 'schedules.pause')}
          </Button>
        )}
        {result && (
          <Button size="small" icon="chat" onClick={openResult}>
            {t('schedules.openResult')}
          </Button>
        )}
        <Button size="small" kind="quiet" disabled={busy} onClick={handleRequestModelChange}>
          {t('schedules.pinCurrentModel')}
        </Button>
        <span className="fill" />
        <Button size="small" kind="quiet" disabled={busy} onClick={remove}>
          {t('schedules.delete')}
        </Button>
      </div>
      {isRemote && <p className="note soft">{t('schedules.remoteRunUnavailable')}</p>}
      {paused && runs && view.mode === 'local' && <p className="note soft">{t('schedules.runFinishes')}</p>}
      {question}
      {newRoute && (
        <ModelDialog
          job={job}
          route={newRoute}
          profile={profile}
          reload={reload}
          onClose={() => setNewRoute(undefined)}
        />
      )}
    </Disclosure>
  );
}

/** Says only what didn't go as expected. */
function LastRunNote({ job, view }: Pick<JobRowProps, 'job' | 'view'>) {
  // The first match wins: a skipped run, then a failed one, then a messenger that is off, then a
  // failed delivery.
  const { t } = useI18n();
  if (job.last_status?.includes('skipped')) return <span className="note warn">{t('schedules.lastRunSkipped')}</span>;
  // Anchored at the start, so a status that merely contains "error" further on doesn't count as a
  // failure.
  if (job.last_error || /^(error|failed)/.test(job.last_status ?? '')) {
    const reason =
      job.last_error === RUN_CUT_OFF
        ? t('schedules.runCutOff')
        : taskFailure(job.last_error ?? job.last_status ?? '', job.provider, view.mode);
    return <span className="note bad">{t('schedules.lastRunFailed', { reason })}</span>;
  }
  // Comes before the delivery error, so the reader is told to switch the messenger on rather than
  // why one result got lost.
  const off = messengerOff(job.deliver, view);
  if (off) {
    return <span className="note warn">{t('schedules.messengerOff', { name: targetName(off, view, t) })}</span>;
  }
  // A stored error can yield no reason, as when a recipient has been chosen since; then there is
  // no note.
  const reason = job.last_delivery_error && deliveryFailure(job.last_delivery_error, job.deliver, view, t);
  return reason ? <span className="note bad">{t('schedules.deliveryFailed', { reason })}</span> : null;
}
