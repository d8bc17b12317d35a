/*
 * Draws one tool step as a button row with its action, object, state and duration, and unfolds the
 * raw summary, findings, output and arguments below it. ToolActivityItem takes its words from
 * presentTool and its open state from useToolDisclosure; TechnicalDetails is mounted only while
 * the row is open. The reason and the attachments stay outside that part, so they show even when
 * the row is folded.
 */
import { memo, useId } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { classes, Icon, Spinner } from '../../../ui/index.ts';
import { AttachmentChips } from '../../attachments/index.ts';
import { formatsOf } from '../../formats.ts';
import type { ToolResultMessage } from '../../rows/index.ts';
import { useToolDisclosure } from '../disclosure.tsx';
import { Folded } from '../message/notes.tsx';
import { PagedHistoryText } from './paged-text.tsx';
import { presentTool, runningLabel } from './present.ts';
import type { ToolStep } from './tool-step.ts';

/**
 * Counted in UTF-16 units; a longer summary is cut here and ends in an ellipsis.
 */
const LONGEST_SUMMARY = 2048;

/** One step: a line that says what it does, which unfolds to the technical details. */
export const ToolActivityItem = memo(function ToolActivityItem({
  call,
  result,
  scopeId,
}: ToolStep & { scopeId: string }) {
  // memo compares the props by identity, so a changed call or result has to come as a new object
  // for the row to be drawn again.
  const { t, locale } = useI18n();
  // An empty callId falls back to the row's own id, so that such steps don't all open and close
  // under one key.
  const [open, setOpen] = useToolDisclosure(`step:${scopeId}:${call.callId || call.id}`);
  const detailsId = useId();
  // The step literal is new on each render, yet the cache still hits, because it looks only at the
  // call, the result and t.
  const view = presentTool({ call, result }, t);
  const { state, object } = view;
  // A missing duration becomes NaN, which the isFinite check below drops, while a real 0 is still
  // shown.
  const seconds = call.durationSeconds ?? Number.NaN;
  // The running label gets an empty object because the object follows in its own span; otherwise
  // it would appear twice.
  return (
    <>
      <button
        type="button"
        className="row"
        data-state={state}
        aria-expanded={open}
        aria-controls={detailsId}
        aria-description={t('chat.execution.technical')}
        onClick={() => setOpen(!open)}
      >
        {state === 'running' ? (
          <Spinner />
        ) : (
          <Icon name={state === 'failed' ? 'failed' : view.icon} className={classes(state === 'failed' && 'bad')} />
        )}
        <span className="named">
          <span className="cut">
            {state === 'running' ? runningLabel({ ...view, object: '' }, t) : view.action}{' '}
            {object && <span className="code soft">{object}</span>}
          </span>
          {call.injectionFindings && <Suspicion />}
          {state !== 'running' && <span className={STATE_LOOK[state]}>{t(`chat.execution.state.${state}`)}</span>}
          {Number.isFinite(seconds) && seconds >= 0 && (
            <span className="note faint num" data-tip={t('chat.execution.duration', { seconds: seconds.toFixed(1) })}>
              {t('chat.delegation.elapsedUnit', { count: formatsOf(locale).tenths.format(seconds) })}
            </span>
          )}
        </span>
        <Icon name="next" className="turn" />
      </button>
      {view.reason && <p className="more note">{view.reason}</p>}
      {result?.attachments && (
        <div className="more">
          <AttachmentChips attachments={result.attachments} />
        </div>
      )}
      {open && (
        <div className="more" id={detailsId}>
          <TechnicalDetails call={call} result={result} />
        </div>
      )}
    </>
  );
});

/** That a step returned is as expected, and only read aloud. */
const STATE_LOOK = { returned: 'hide', denied: 'note soft', failed: 'note bad', unknown: 'note faint' };

/** An emoji is one character, though it takes two places in a string. */
const countCharacters = (text: string) => text.length - (text.match(/[\u{10000}-\u{10ffff}]/gu)?.length ?? 0);

/**
 * Findings are made distinct before they are listed, since each text is also its React key. The
 * output is keyed by its serialized contentRef: an equal reference in a new object keeps the pager
 * mounted, and a different one mounts it anew, without the state of the former text.
 */
function TechnicalDetails({
  call: { resultSummary: summary, injectionFindings: findings = [], args },
  result,
}: ToolStep) {
  const { t, locale } = useI18n();

  function resultMeta({ content, contentRef, contentTruncated, attachments = [] }: ToolResultMessage): string {
    // The plus says that the text at hand is only part of the output: 500 characters with a
    // contentRef read as "500+".
    const size = countCharacters(content).toLocaleString(locale) + (contentRef || contentTruncated ? '+' : '');
    // The comparison is with the finished label, so a cut text of one character, "1+", takes the
    // plural.
    const parts = [t(size === '1' ? 'reading.oneCharacter' : 'reading.characters', { size })];
    if (attachments.length > 0) parts.push(t('chat.queuedAttachment', { count: attachments.length }));
    return parts.join(' · ');
  }

  return (
    <>
      {summary && (
        <Folded title={t('chat.execution.rawSummary')}>
          <pre>{summary.length > LONGEST_SUMMARY ? `${summary.slice(0, LONGEST_SUMMARY)}…` : summary}</pre>
        </Folded>
      )}
      {findings.length > 0 && (
        <div className="note warn" role="note">
          {t('chat.toolInjectionFindings')}
          <ul className="findings">
            {[...new Set(findings)].map((finding) => (
              <li key={finding}>{finding}</li>
            ))}
          </ul>
        </div>
      )}
      {result && (
        <PagedHistoryText
          key={JSON.stringify(result.contentRef)}
          title={`${t('chat.execution.output')} · ${resultMeta(result)}`}
          text={result.content}
          emptyText={t('chat.toolEmptyOutput')}
          contentRef={result.contentRef}
        />
      )}
      <Folded title={t('chat.execution.args')}>
        <PagedHistoryText title={t('chat.execution.args')} text={args} emptyText={t('chat.toolNoArguments')} />
      </Folded>
    </>
  );
}

/** The output tried to give the agent orders. */
export function Suspicion() {
  const { t } = useI18n();
  return (
    <span className="badge warn" data-tip={t('chat.toolInjectionTitle')}>
      <Icon name="shield" size={12} />
      {t('chat.toolInjectionBadge')}
    </span>
  );
}
