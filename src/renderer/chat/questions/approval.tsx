import { useI18n } from '../../i18n/index.ts';
import { Button } from '../../ui/index.ts';
import { useOneAtATime } from '../use-one-at-a-time.ts';

interface ApprovalProps {
  text: string;
  onApprove: () => Promise<void>;
  onDeny: () => Promise<void>;
}

/** What can't be seen, or turns the text around it: with these a command could read as another one. */
const UNSEEN = /(?![\t\n]|\r\n)[\p{Cc}\p{Bidi_Control}\u200b\u2060\ufeff]/gu;

const spelledOut = (text: string) =>
  text.replace(UNSEEN, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);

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
      <pre role="alert">{spelledOut(text)}</pre>
      <div>
        {/* The second click of a double one would land on the next request, which nobody has read. */}
        <Button kind="primary" disabled={busy} onClick={({ detail }) => detail < 2 && answer(onApprove)}>
          {t('chat.approve')}
        </Button>
        <Button disabled={busy} onClick={() => answer(onDeny)}>
          {t('chat.deny')}
        </Button>
      </div>
    </section>
  );
}
