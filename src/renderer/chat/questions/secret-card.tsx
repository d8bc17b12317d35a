import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { spelledOut } from '../../plain-signs.ts';
import { Button, useSettled } from '../../ui/index.ts';
import type { AskedSecret } from '../transport/index.ts';
import { useOneAtATime } from '../use-one-at-a-time.ts';

interface SecretCardProps {
  /** Another one is another card: see its `key`. */
  request: AskedSecret;
  /** Opens the window in which it is entered. False when the answer didn't get through. */
  onEnter(request: AskedSecret): Promise<boolean>;
  onRefuse(request: AskedSecret): Promise<boolean>;
}

/** The agent's work needs a password or a key. It is entered in a window of its own, which only the user opens. */
export function SecretCard({ request, onEnter, onRefuse }: SecretCardProps) {
  const { t } = useI18n();
  const [hasFailed, setHasFailed] = useState(false);
  const isSettled = useSettled();
  const [busy, run] = useOneAtATime();
  const isWaiting = busy || !isSettled;
  const { kind, variable, prompt } = request;
  const title = t(`chat.secret.${kind}.title`);

  function answer(give: SecretCardProps['onEnter']) {
    if (!isSettled) return;
    run(async () => {
      setHasFailed(false);
      setHasFailed(!(await give(request)));
    });
  }

  return (
    <section className="card ask approval" aria-label={title}>
      <span className="note">
        <span className="dot" />
        {title}
      </span>
      <p>
        {kind === 'secret' && variable
          ? t('chat.secret.secret.named', { name: spelledOut(variable) })
          : t(`chat.secret.${kind}.text`)}
      </p>
      {kind === 'secret' && prompt && (
        <p className="soft" dir="auto">
          {spelledOut(prompt)}
        </p>
      )}
      <div>
        <Button kind="primary" aria-disabled={isWaiting || undefined} onClick={() => answer(onEnter)}>
          {t(`chat.secret.${kind}.enter`)}
        </Button>
        <Button aria-disabled={isWaiting || undefined} onClick={() => answer(onRefuse)}>
          {t('chat.secret.refuse')}
        </Button>
      </div>
      {hasFailed && (
        <p className="error" role="alert">
          {t('chat.clarify.error')}
        </p>
      )}
    </section>
  );
}
