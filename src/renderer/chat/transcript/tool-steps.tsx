/*
 * Draws a run of tool rows as foldable lines. The rows are first paired into steps: a lone step
 * stands by itself, while several get a header that sums them up and a list that exists only while
 * the header is open. Open or folded is kept by the disclosure hook under a key made from the
 * scope and the call, so both must stay the same for a fold to belong to the same step. Header and
 * single steps take state, icon and wording from the same helpers, so they can't disagree about a
 * step.
 */
import { memo, useId, useMemo } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { CopyButton, classes, Icon, Spinner } from '../../ui/index.ts';
import { formatsOf } from '../formats.ts';
import { useToolDisclosure } from './disclosure.tsx';
import type { ToolRow } from './layout.ts';
import { pairToolSteps, stepAction, stepReason, stepState, stepTarget, type ToolStep } from './tool-step.ts';

/** What the agent did between two texts: one line, with the single steps folded below it. */
export const ToolSteps = memo(function ToolSteps({ rows, scope }: { rows: readonly ToolRow[]; scope: string }) {
  const { t } = useI18n();
  const steps = useMemo(() => pairToolSteps(rows), [rows]);
  const [first] = steps;
  // Hooks have to run on every render, so this comes before the return for an empty list, and the
  // key has to bear a missing first step. An empty `callId` falls back to the row's id.
  const [open, setOpen] = useToolDisclosure(`group:${scope}:${first?.call.callId || first?.call.id}`);
  const listId = useId();
  if (!first) return null;
  if (steps.length === 1) {
    return (
      <section className="steps">
        <Step step={first} scope={scope} />
      </section>
    );
  }

  // Of several running steps the earliest is named in the header. While one runs, its name takes
  // the place of the summary, but failures are still counted beside it.
  const running = steps.find((step) => stepState(step) === 'running');
  const failed = steps.filter((step) => stepState(step) === 'failed').length;
  return (
    <section className="steps">
      <button type="button" className="row" aria-expanded={open} aria-controls={listId} onClick={() => setOpen(!open)}>
        {running ? <Spinner /> : <Icon name={stepAction(first, t).icon} />}
        <span className="fill cut">
          {running ? t('chat.execution.currentAction', { action: stepLabel(running, t) }) : summary(steps, t)}
        </span>
        {steps.some(isSuspicious) && <Suspicion />}
        {failed > 0 && <span className="note bad">{t('chat.execution.failures', { count: failed })}</span>}
        <span className="note faint num">{t('chat.stepCount', { count: steps.length })}</span>
        <Icon name="next" className="turn" />
      </button>
      {open && (
        <ol id={listId}>
          {steps.map((step) => (
            <li key={step.call.callId || step.call.id}>
              <Step step={step} scope={scope} />
            </li>
          ))}
        </ol>
      )}
    </section>
  );
});

const Step = memo(function Step({ step, scope }: { step: ToolStep; scope: string }) {
  const { t, locale } = useI18n();
  const { call, result } = step;
  // The prefix keeps a step's fold apart from its group's: a first call `c1` in scope `q` has the
  // keys `group:q:c1` and `step:q:c1`.
  const [open, setOpen] = useToolDisclosure(`step:${scope}:${call.callId || call.id}`);
  const detailsId = useId();
  const state = stepState(step);
  const { action, icon } = stepAction(step, t);
  const target = stepTarget(step);
  // Stands below the line even while the step is folded, unlike output and arguments. Its value is
  // also the end of a translation key.
  const reason = stepReason(step);
  return (
    <>
      <button
        type="button"
        className="row"
        aria-expanded={open}
        aria-controls={detailsId}
        onClick={() => setOpen(!open)}
      >
        {state === 'running' ? (
          <Spinner label={t('chat.execution.state.running')} />
        ) : (
          <Icon name={state === 'failed' ? 'failed' : icon} className={classes(state === 'failed' && 'bad')} />
        )}
        <span className="fill cut">
          {action} {target && <span className="code soft">{target}</span>}
        </span>
        {isSuspicious(step) && <Suspicion />}
        {state === 'failed' && <span className="note bad">{t('chat.execution.state.failed')}</span>}
        {state === 'unknown' && <span className="note faint">{t('chat.execution.state.unknown')}</span>}
        {call.durationSeconds !== undefined && (
          <span className="note faint num">{formatsOf(locale).seconds.format(call.durationSeconds)}</span>
        )}
        <Icon name="next" className="turn" />
      </button>
      {reason && <p className="more note">{t(`chat.execution.${reason}`)}</p>}
      {open && (
        <div className="more" id={detailsId}>
          {result && <Details title={t('chat.execution.output')} text={result.content} cut={isCut(step)} />}
          <Details title={t('chat.execution.args')} text={call.args} />
        </div>
      )}
    </>
  );
});

/** The output tried to give the agent orders. */
const isSuspicious = ({ call }: ToolStep) => call.injectionFindings !== undefined;

function Suspicion() {
  const { t } = useI18n();
  return (
    <span className="badge warn" data-tip={t('chat.toolInjectionTitle')}>
      <Icon name="shield" size={12} />
      {t('chat.toolInjectionBadge')}
    </span>
  );
}

function Details({ title, text, cut }: { title: string; text: string; cut?: boolean }) {
  const { t } = useI18n();
  // Without text there is neither a heading nor a copy button.
  if (!text) return null;
  return (
    <div className="block">
      <header>
        <span className="fill">{title}</span>
        <CopyButton text={text} />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long output scrolls by keyboard too. */}
      <pre tabIndex={0}>{text}</pre>
      {cut && <p className="note faint">{t('chat.execution.cut')}</p>}
    </div>
  );
}

/**
 * Either field is enough. A step that has no result yet counts as whole.
 */
const isCut = ({ result }: ToolStep) => Boolean(result?.contentRef || result?.contentTruncated);

type Translate = ReturnType<typeof useI18n>['t'];

function stepLabel(step: ToolStep, t: Translate): string {
  // A step without a target gives the bare action, with no space after it.
  return [stepAction(step, t).action, stepTarget(step)].filter(Boolean).join(' ');
}

function summary(steps: readonly ToolStep[], t: Translate): string {
  // The set keeps the order of first use. Steps that read, run and read again give two actions,
  // joined by a dot; three reads give one action with the count 3; with a third kind of action
  // only the first two are named, inside the "and more" text.
  const actions = [...new Set(steps.map((step) => stepAction(step, t).action))];
  const count = steps.length;
  if (actions.length === 1) return t('chat.execution.actionCalls', { action: actions[0], count });
  return actions.length > 2
    ? t('chat.execution.andMore', { actions: actions.slice(0, 2).join(' · ') })
    : actions.join(' · ');
}
