import { useI18n } from '../../i18n/index.ts';
import { Button } from '../../ui/index.ts';

/** What the agent asks leave for, in its own words, and the two answers. */
export function Approval({ text, onApprove, onDeny }: { text: string; onApprove: () => void; onDeny: () => void }) {
  const { t } = useI18n();
  return (
    <section className="card ask approval" role="alertdialog" aria-label={t('chat.approvalTitle')}>
      <span className="note">
        <span className="dot" />
        {t('chat.approvalTitle')}
      </span>
      <pre>{text}</pre>
      <div>
        <Button kind="primary" onClick={onApprove}>
          {t('chat.approve')}
        </Button>
        <Button onClick={onDeny}>{t('chat.deny')}</Button>
      </div>
    </section>
  );
}
