import { useEffect, useId, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button, useSettled } from '../../ui/index.ts';
import type { ApprovalRequest } from '../transport/index.ts';
import { useOneAtATime } from '../use-one-at-a-time.ts';
import { spelledOut } from './plain-signs.ts';
import type { Sight } from './sight.ts';

interface ApprovalProps {
  /** Another one is another card: see its `key`. */
  request: ApprovalRequest;
  sight: Sight;
  onApprove: () => Promise<unknown>;
  onDeny: () => Promise<unknown>;
}

/** What the agent asks leave for, in its own words, and the two answers. */
export function Approval({ request: { id, text }, sight, onApprove, onDeny }: ApprovalProps) {
  const { t } = useI18n();
  const noteId = useId();
  const end = useRef<HTMLElement>(null);
  /** Whether the end was in sight; undefined until it is known. */
  const [isRead, setIsRead] = useState<boolean>();
  const isSettled = useSettled();
  const [busy, answer] = useOneAtATime();

  useEffect(() => {
    sight.show(id);
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry?.isIntersecting) sight.reachEnd(id);
        setIsRead((before) => before || entry?.isIntersecting);
      },
      { threshold: 1 },
    );
    if (end.current) observer.observe(end.current);
    return () => observer.disconnect();
  }, [id, sight]);

  const canApprove = isSettled && isRead;
  return (
    <section className="card ask approval" aria-label={t('chat.approvalTitle')}>
      <span className="note">
        <span className="dot" />
        {t('chat.approvalTitle')}
      </span>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long command scrolls by keyboard. */}
      <pre tabIndex={0}>
        {spelledOut(text)}
        <span ref={end} className="end" />
      </pre>
      <div>
        <Button
          kind="primary"
          disabled={busy}
          aria-disabled={!canApprove || undefined}
          aria-describedby={isRead === false ? noteId : undefined}
          onClick={() => canApprove && answer(onApprove)}
        >
          {t('chat.approve')}
        </Button>
        <Button disabled={busy} aria-disabled={!isSettled || undefined} onClick={() => isSettled && answer(onDeny)}>
          {t('chat.deny')}
        </Button>
        {isRead === false && (
          <span className="note soft" id={noteId}>
            {t('chat.approval.unread')}
          </span>
        )}
      </div>
    </section>
  );
}
