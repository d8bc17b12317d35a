/*
 * Draws the form for a new scheduled task and has the engine create it. Submitting first looks for
 * a task that an earlier attempt may have left behind, then reads the model route, sets the
 * messenger's recipient and asks for the job. When the engine can't say whether a job was made,
 * `doubt` keeps what was asked and which jobs existed before. The next submit compares the
 * engine's list with that, so trying again doesn't simply make a second job.
 */
import { useRef, useState } from 'react';
import { COMMAND_TOO_LONG } from '../../shared/engine/command.ts';
import { BACKEND_UPDATE_IN_PROGRESS, type CronJob, JOB_IN_DOUBT } from '../../shared/engine/schedules.ts';
import { useBackendUpdateStatus } from '../engine/index.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Banner, Button, Field, FormDialog, Input, Select, TextArea } from '../ui/index.ts';
import { useMounted } from '../use-mounted.ts';
import { currentRoute } from './current-route.ts';
import { deliveryChoice, messengersOf, targetName } from './delivery.ts';
import { chooseRecipient, RecipientField } from './recipient-field.tsx';
import { buildSchedule, DEFAULT_TIMING } from './schedule-text.ts';
import { TimingFields } from './timing-fields.tsx';
import type { JobsView } from './use-jobs.ts';

interface CreateDialogProps {
  profile: string;
  view: JobsView;
  reload(): Promise<unknown>;
  /** After a creation it gets the jobs that were there before. */
  onClose(before?: CronJob[]): void;
}

export function CreateDialog({ profile, view, reload, onClose }: CreateDialogProps) {
  const { t } = useI18n();
  const mounted = useMounted();
  const backendUpdating = useBackendUpdateStatus().backendUpdate?.state === 'running';
  const [prompt, setPrompt] = useState('');
  const [name, setName] = useState('');
  const [timing, setTiming] = useState(DEFAULT_TIMING);
  const [chosen, setChosen] = useState('local');
  const [recipient, setRecipient] = useState('');
  const [error, setError] = useState('');
  /** A task that left without an answer, and the jobs that were there before. */
  const doubt = useRef<{ asked: readonly string[]; before: CronJob[] }>(undefined);

  const { mode, targets = [] } = view;
  const isLocal = mode === 'local';
  // Worked out at each drawing, so it follows targets that load late or disappear. With `chosen`
  // still "local" and a far engine that offers only "a" and "b", this is "a"; while the mode is
  // unknown it is empty, which blocks the submit.
  const deliver = deliveryChoice(chosen, targets, mode);
  // The targets may list "local" themselves; the set keeps it from being offered twice.
  const offered = [...new Set([...(isLocal ? ['local'] : []), ...targets.map(({ id }) => id)])];
  // Gives the target itself and not a yes, as the help text needs its name and variable.
  const lacksHome = (id: string) => targets.find((it) => it.id === id && id !== 'local' && !it.home_target_set);
  const homeless = lacksHome(deliver);
  const [messenger] = messengersOf([deliver], view);
  const schedule = buildSchedule(timing);
  // A failed load goes before an empty list, and while the targets are still loading there is no
  // warning.
  const targetsProblem = view.targetsLoadFailed
    ? t(isLocal ? 'schedules.localTargetsLoadFailed' : 'schedules.targetsLoadFailed')
    : view.targets && offered.length === 0 && t('schedules.noDeliveryTargets');

  async function findDoubtful(): Promise<CronJob | undefined> {
    if (!doubt.current) return undefined;
    const { asked, before } = doubt.current;
    // Makes line breaks and repeated spaces equal: "water  the" with "roses" on the next line
    // matches "water the roses".
    const words = (text = '') => text.split(/\s+/).filter(Boolean).join(' '); // a command line lists them so
    const jobs = await window.ostrelAPI.listCronJobs(true, profile);
    // Not by its hour, which an engine may write in another way.
    return jobs.find((job) => words(job.prompt) === words(asked[1]) && before.every(({ id }) => id !== job.id));
  }

  async function finish() {
    // After a doubtful attempt `view.jobs` may already hold the new job, so the older list is
    // handed over; otherwise the caller couldn't tell which one is new.
    onClose(doubt.current?.before ?? view.jobs);
    await reload();
  }

  async function handleCreate() {
    if (!schedule) return;
    setError('');
    // `findDoubtful` takes the prompt from the second place, so the order matters.
    const asked = [schedule, prompt.trim(), name.trim(), deliver];
    try {
      const made = await findDoubtful();
      // The earlier attempt did succeed and nothing in these four has changed: it counts as this
      // creation.
      if (made && String(asked) === String(doubt.current?.asked)) return await finish();
      // Something was changed since, and counts.
      const removed = made && (await window.ostrelAPI.removeCronJob(made.id, profile));
      // Going on would leave the old version running beside the new one.
      if (removed?.success === false) return setError(removed.error || t('schedules.createFailed'));
      const route = await currentRoute(profile, mode);
      // Stands before the first lasting change of this attempt's own, the choice of the recipient.
      if (!mounted()) return; // another engine may answer by now
      if (!route) return setError(t('schedules.modelRouteUnavailable'));
      // A far engine isn't sent "local" as a target; the argument is left out instead.
      const target = isLocal || deliver !== 'local' ? deliver : undefined;
      // The recipient is stored before the job exists. What comes back undoes that, and is called
      // below if the creation is refused.
      const putBack = messenger && recipient && (await chooseRecipient(messenger, recipient, profile));
      const title = name.trim() || undefined;
      const result = await window.ostrelAPI.createCronJob(schedule, prompt.trim(), title, target, profile, route);
      if (result.error === JOB_IN_DOUBT) {
        // A second doubtful attempt replaces what was asked but keeps the first list, since the
        // present one may include the job from the first attempt. Returning from here also leaves
        // the recipient as chosen, because the job may exist and need it.
        doubt.current = { asked, before: doubt.current?.before ?? view.jobs ?? [] };
        // A list that can't be read proves nothing, so it is treated like a job not found and the
        // doubt remains.
        if (await findDoubtful().catch(() => undefined)) return await finish();
        return setError(t('schedules.inDoubt'));
      }
      if (!result.success && putBack) await putBack();
      if (result.error === BACKEND_UPDATE_IN_PROGRESS) return setError(t('schedules.backendUpdating'));
      if (result.error === COMMAND_TOO_LONG) return setError(t('schedules.textTooLong'));
      if (!result.success) return setError(result.error || t('schedules.createFailed'));
      await finish();
    } catch (failure) {
      // With a doubt open, even a failure to read the list leaves unsettled whether the task
      // exists, and that matters more to the user than the failure's own words.
      setError(doubt.current ? t('schedules.inDoubt') : refusalOf(failure) || t('schedules.createFailed'));
    }
  }

  return (
    <FormDialog
      open
      title={t('schedules.newTask')}
      submitLabel={t('schedules.create')}
      submitDisabled={!prompt.trim() || !schedule || !deliver || backendUpdating}
      unsaved={(prompt + name).trim() !== ''}
      error={backendUpdating ? t('schedules.backendUpdating') : error}
      onSubmit={handleCreate}
      onClose={() => onClose()}
    >
      <Field label={t('schedules.prompt')}>
        <TextArea
          rows={4}
          value={prompt}
          placeholder={t('schedules.promptPlaceholder')}
          onChange={(event) => setPrompt(event.target.value)}
        />
      </Field>
      <TimingFields timing={timing} isFar={mode !== undefined && !isLocal} onChange={setTiming} />
      <div className="two">
        <Field
          label={t('schedules.deliverTo')}
          help={
            homeless && !messenger
              ? t('schedules.homeTargetMissing', { name: homeless.name, variable: homeless.home_env_var ?? '' })
              : t('schedules.deliverHint')
          }
        >
          <Select
            value={deliver}
            onChange={(id) => {
              setChosen(id);
              // A recipient belongs to one messenger and must not be stored for the next.
              setRecipient('');
            }}
          >
            {!deliver && <option value="">{t('schedules.selectAvailableTarget')}</option>}
            {offered.map((id) => (
              <option key={id} value={id}>
                {targetName(id, view, t)}
                {!isLocal && lacksHome(id) && ` (${t('schedules.targetNotConfigured')})`}
              </option>
            ))}
          </Select>
        </Field>
        <Field
          label={
            <>
              {t('schedules.name')} <span className="faint">{t('common.optional')}</span>
            </>
          }
        >
          <Input
            value={name}
            placeholder={t('schedules.namePlaceholder')}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
        {messenger && (
          <RecipientField
            key={messenger.id}
            target={messenger}
            profile={profile}
            value={recipient}
            onChange={setRecipient}
          />
        )}
      </div>
      {targetsProblem && (
        <Banner
          tone="warn"
          actions={
            <Button size="small" onClick={reload}>
              {t('schedules.refresh')}
            </Button>
          }
        >
          {targetsProblem}
        </Banner>
      )}
    </FormDialog>
  );
}
