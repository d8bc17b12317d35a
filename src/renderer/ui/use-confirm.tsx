import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { useMounted } from '../use-mounted.ts';
import { ConfirmDialog } from './dialog.tsx';
import { toast } from './toast.tsx';

interface Question {
  title: string;
  text: ReactNode;
  confirmLabel: string;
  cancelLabel?: string;
  danger?: boolean;
  /** What a notice says when nobody is there any more to be asked. */
  unasked?: string;
}

/**
 * A question in the middle of an action: `if (await confirm({ … }))`. The caller draws `dialog` anywhere. When the
 * caller goes away, or asks something else, the answer is no.
 */
export function useConfirm(): [confirm: (question: Question) => Promise<boolean>, dialog: ReactNode] {
  const { t } = useI18n();
  const [question, setQuestion] = useState<Question>();
  const isThere = useMounted();
  const settle = useRef<(yes: boolean) => void>(undefined);
  useEffect(() => () => settle.current?.(false), []);

  const confirm = useCallback(
    (next: Question) => {
      settle.current?.(false);
      if (!isThere()) {
        if (next.unasked) toast(next.unasked, { tone: 'warn' });
        return Promise.resolve(false);
      }
      setQuestion(next);
      return new Promise<boolean>((resolve) => {
        settle.current = resolve;
      });
    },
    [isThere],
  );

  function answer(yes: boolean) {
    setQuestion(undefined);
    settle.current?.(yes);
  }

  const dialog = question && (
    <ConfirmDialog
      open
      title={question.title}
      danger={question.danger}
      confirmLabel={question.confirmLabel}
      cancelLabel={question.cancelLabel ?? t('common.cancel')}
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    >
      {question.text}
    </ConfirmDialog>
  );
  return [confirm, dialog];
}
