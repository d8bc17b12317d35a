/*
 * Sums up a run of tool calls in one line and folds the steps below it. The rows are paired into
 * steps and made into views, and the line, the asides and the list are all drawn from those views.
 * A single step is drawn without a group around it. Running steps and failures are told even while
 * the group is folded, so that nothing urgent waits behind a click.
 */
import { memo, useId, useMemo, useRef } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { Button, Icon, Spinner, useLostFocus, useRowLimit } from '../../../ui/index.ts';
import { useToolDisclosure } from '../disclosure.tsx';
import type { ToolRow } from '../list/units.ts';
import { actionLabel, groupSummary, presentTool, runningLabel } from './present.ts';
import { Suspicion, ToolActivityItem } from './step.tsx';
import { isOrphan, pairToolSteps, type StepState } from './tool-step.ts';
import './steps.css';

interface ToolActivityGroupProps {
  items: readonly ToolRow[];
  /** The turn: the engine may use a call's id again in a later one. */
  scopeId?: string;
}

/** What the agent did between two texts: one line, with the single steps folded below it. */
export const ToolActivityGroup = memo(function ToolActivityGroup({ items, scopeId = '' }: ToolActivityGroupProps) {
  const { t } = useI18n();
  // Pairs calls with their results again only when the rows or the language change, not when the
  // group is folded or unfolded.
  const views = useMemo(() => pairToolSteps(items).map((step) => presentTool(step, t)), [items, t]);
  // Named after the first row, so the group stays open while more steps join at its end. The turn
  // is part of the name because call ids can come back in a later one; a row without a call id
  // uses its own.
  const [open, setOpen] = useToolDisclosure(`group:${scopeId}:${items[0]?.callId || items[0]?.id}`);
  const listId = useId();
  // Long lists show only their latest steps; `earlier` is drawn above them and goes with the
  // limit.
  const [limit, earlier] = useRowLimit(views.length);
  const fold = useRef<HTMLButtonElement>(null);
  useLostFocus(() => fold.current, !open); // "View steps" goes once it was pressed.
  const [first] = views;
  // Stands below the hooks, which must run in the same order even when there are no rows.
  if (!first) return null;
  if (views.length === 1) {
    return (
      <section className="steps">
        <ToolActivityItem {...first.step} scopeId={scopeId} />
      </section>
    );
  }

  // Keeps the order of the steps, so the first of each state is the earliest.
  const inState = (state: StepState) => views.filter((view) => view.state === state);
  // With three running, the button names the first, the aside the second, and its own button
  // counts the one that is left.
  const [running, failed, unknown] = [inState('running'), inState('failed'), inState('unknown')];
  const denied = inState('denied').length > 0;
  // Unknown and denied steps don't disturb the calm. They only change which words the line ends
  // with: an unknown state is named outright when calm, and counted when something runs or has
  // failed.
  const isCalm = running.length === 0 && failed.length === 0;
  // Orphans are left out of the summary, but still stand in the list and count in the states.
  const observed = views.filter((view) => !isOrphan(view.step));
  return (
    <section className="steps">
      <button
        ref={fold}
        type="button"
        className="row"
        aria-expanded={open}
        aria-controls={listId}
        onClick={() => setOpen(!open)}
      >
        {running[0] ? <Spinner /> : <Icon name={first.icon} />}
        <span className="named">
          <span className="cut">{running[0] ? runningLabel(running[0], t) : groupSummary(observed, t)}</span>
          {views.some(({ step }) => step.call.injectionFindings) && <Suspicion />}
          {unknown.length > 0 && (
            <span className="note faint">
              {isCalm ? t('chat.execution.state.unknown') : t('chat.execution.unknownCount', { count: unknown.length })}
            </span>
          )}
          {isCalm && denied && <span className="note soft">{t('chat.execution.state.denied')}</span>}
          {isCalm && !denied && unknown.length === 0 && (
            <span className="hide">{t('chat.execution.state.returned')}</span>
          )}
        </span>
        <Icon name="next" className="turn" />
      </button>
      {running[1] && (
        <p className="aside">
          <span className="fill cut">
            {t('chat.execution.alsoAction', { action: runningLabel(running[1], t) })} ·{' '}
            {t('chat.execution.parallelCount', { count: running.length })}
          </span>
          {running.length > 2 && (
            <Button kind="quiet" size="small" onClick={() => setOpen(!open)}>
              {open
                ? t('chat.execution.collapseSteps')
                : t('chat.execution.moreRunning', { count: running.length - 2 })}
            </Button>
          )}
        </p>
      )}
      {failed[0] && (
        <p className="aside">
          <span className="fill">
            <strong className="note bad">{t('chat.execution.failures', { count: failed.length })}</strong> ·{' '}
            {actionLabel(failed[0])}
            <br />
            {failed[0].reason}
          </span>
          {!open && (
            <Button kind="quiet" size="small" onClick={() => setOpen(true)}>
              {t('chat.execution.viewSteps')}
            </Button>
          )}
        </p>
      )}
      {open && earlier}
      {open && (
        <ol id={listId}>
          {views.slice(-limit).map(({ step }) => (
            <li key={step.call.callId || step.call.id}>
              <ToolActivityItem {...step} scopeId={scopeId} />
            </li>
          ))}
        </ol>
      )}
    </section>
  );
});
