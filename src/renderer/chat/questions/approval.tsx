import { useI18n } from '../../i18n/index.ts';
import { Button } from '../../ui/index.ts';
import { useOneAtATime } from '../use-one-at-a-time.ts';

export interface ApprovalProps {
  text: string;
  onApprove: () => Promise<void>;
  onDeny: () => Promise<void>;
}

/** What the agent asks leave for, in its own words, and the two answers. */
export function Approval({ text, onApprove, onDeny }: ApprovalProps) {
  const { t } = useI18n();
  const [busy, answer] = useOneAtATime();
  return (
    <section className="card ask approval" aria-label={t('chat.approvalTitle')}>
      <span className="note">
        <span className="dot" />
        {t('chat.approvalTitle')}
      </span>
      <pre role="alert">{text}</pre>
      <div>
        <Button kind="primary" disabled={busy} onClick={() => answer(onApprove)}>
          {t('chat.approve')}
        </Button>
        <Button disabled={busy} onClick={() => answer(onDeny)}>
          {t('chat.deny')}
        </Button>
      </div>
    </section>
  );
}
