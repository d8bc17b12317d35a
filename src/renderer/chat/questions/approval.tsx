/*
 * Shows what the agent wants to do and holds the answers back until they can be meant. The steps
 * carry a mark at their very end; once that has been in view, both this card and the shared
 * `sight` know that the request was read. Denying needs only a card that has stood for a moment,
 * while approving needs the read mark as well. When there are further requests in `others`, the
 * mark moves behind them, so they have to be read too.
 */
import { Fragment, type ReactNode, useEffect, useId } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { spelledOut } from '../../plain-signs.ts';
import { Button, useEndMark, useSettled } from '../../ui/index.ts';
import type { ApprovalRequest } from '../transport/index.ts';
import { useOneAtATime } from '../use-one-at-a-time.ts';
import type { Sight } from './sight.ts';

interface ApprovalProps {
  /** Another one is another card: see its `key`. */
  request: ApprovalRequest;
  sight: Sight;
  onApprove: () => Promise<unknown>;
  onDeny: () => Promise<unknown>;
}

function Steps({ steps, end }: Pick<ApprovalRequest, 'steps'> & { end: ReactNode }) {
  return steps.map(({ reason, text }, index) => {
    // Only the last step gets the mark, inside its text, or inside its reason when it has no text.
    // An `end` of `false` draws nothing.
    const last = index === steps.length - 1 && end;
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: two may ask for the same.
      <Fragment key={index}>
        {index > 0 && <hr />}
        {reason && (
          <p>
            {spelledOut(reason)}
            {!text && last}
          </p>
        )}
        {text && (
          <pre>
            {spelledOut(text)}
            {last}
          </pre>
        )}
      </Fragment>
    );
  });
}

/** What the agent asks leave for, in its own words, and the two answers. */
export function Approval({ request, sight, onApprove, onDeny }: ApprovalProps) {
  const { id, steps, others = [], unreached } = request;
  const { t } = useI18n();
  const noteId = useId();
  // Approving needs a true `isRead`, but the hint to scroll needs an outright `false`, so a value
  // that isn't known yet blocks without a hint.
  const [end, isRead] = useEndMark(() => sight.reachEnd(id));
  const isSettled = useSettled();
  // Both buttons share one runner, so an approval under way also marks the denial as busy.
  const [busy, answer] = useOneAtATime();

  // Tells `sight` that this request is on screen; what `show` returns is the effect's cleanup.
  useEffect(() => sight.show(id), [id, sight]);

  // The buttons use `aria-disabled`, which leaves them focusable and lets their clicks through.
  // Each handler therefore has to check its condition again.
  const canApprove = isSettled && isRead;
  return (
    <section className="card ask approval" aria-label={t('chat.approvalTitle')}>
      <span className="note">
        <span className="dot" />
        {t('chat.approvalTitle')}
      </span>
      {steps.length > 1 && <p>{t('chat.approval.several', { count: steps.length })}</p>}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long command scrolls by keyboard. */}
      <section className="asked" tabIndex={0}>
        <Steps steps={steps} end={others.length === 0 && end} />
        {others.length > 0 && (
          <>
            <hr />
            <p className="error" role="alert">
              {t('chat.approval.others')}
            </p>
            <Steps steps={others} end={end} />
          </>
        )}
      </section>
      <div>
        <Button
          kind="primary"
          aria-disabled={busy || !canApprove || undefined}
          aria-describedby={isRead === false ? noteId : undefined}
          onClick={() => canApprove && answer(onApprove)}
        >
          {t('chat.approve')}
        </Button>
        <Button aria-disabled={busy || !isSettled || undefined} onClick={() => isSettled && answer(onDeny)}>
          {t('chat.deny')}
        </Button>
        {isRead === false && (
          <span className="note soft" id={noteId}>
            {t('chat.approval.unread')}
          </span>
        )}
      </div>
      {unreached && others.length === 0 && (
        <p className="error" role="alert">
          {t(unreached === 'unseen' ? 'chat.mayAsk' : 'chat.clarify.error')}
        </p>
      )}
    </section>
  );
}
