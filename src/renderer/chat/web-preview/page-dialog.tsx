import { useEffect, useRef, useState } from 'react';
import type { PageDialog } from '../../../shared/web-view.ts';
import { useI18n } from '../../i18n/index.ts';
import { Button, Form, Input, SubmitButton } from '../../ui/index.ts';

/** What the previewed page says or asks. It stays inside the panel, so that it can't pass for a question of ours. */
export function PageQuestion({
  dialog,
  onAnswer,
}: {
  dialog: PageDialog;
  onAnswer(accept: boolean, text: string): void;
}) {
  const { t } = useI18n();
  const [text, setText] = useState(dialog.suggestion);
  const card = useRef<HTMLDivElement>(null);
  // It takes the focus only from its own page: the user may be writing in the chat.
  useEffect(() => {
    if (document.activeElement?.closest('.live-page'))
      card.current?.querySelector<HTMLElement>('input, [type="submit"]')?.focus();
  }, []);
  const title = t(dialog.kind === 'alert' ? 'panels.web.pageSays' : 'panels.web.pageAsks');
  return (
    <div
      ref={card}
      className="card page-question"
      role="alertdialog"
      aria-label={title}
      onKeyDown={({ key, nativeEvent }) => key === 'Escape' && !nativeEvent.isComposing && onAnswer(false, '')}
    >
      <Form onSubmit={() => onAnswer(true, text)}>
        <strong>{title}</strong>
        <p dir="auto">{dialog.message}</p>
        {dialog.kind === 'prompt' && (
          <Input aria-label={dialog.message} value={text} onChange={(event) => setText(event.target.value)} />
        )}
        <div className="ends">
          {dialog.kind !== 'alert' && <Button onClick={() => onAnswer(false, '')}>{t('common.cancel')}</Button>}
          <SubmitButton>{t(dialog.kind === 'alert' ? 'common.close' : 'common.confirm')}</SubmitButton>
        </div>
      </Form>
    </div>
  );
}
