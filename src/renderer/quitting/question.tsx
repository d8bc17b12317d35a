import { useEffect } from 'react';
import { useI18n } from '../i18n/index.ts';
import { useStore } from '../store.ts';
import { ConfirmDialog, hasUnsaved } from '../ui/index.ts';
import { mayLoseByClosing, mayQuit, nameInQuitQuestion, quitQuestion } from './losses.ts';

/** While it is drawn, closing the window asks first if anything would be lost. A signal from outside never asks. */
export function QuitQuestion() {
  const { t } = useI18n();
  const question = useStore(quitQuestion);

  useEffect(() => {
    let agreed = false;
    async function ask(): Promise<void> {
      if (!(await mayQuit('quit'))) return;
      agreed = true;
      window.close();
      await window.ostrelAPI.quitApp(); // Some browsers let no page close its window.
    }
    // Nobody reloads this page: its keys are taken. So whoever leaves it closes the window.
    function hold(event: BeforeUnloadEvent): void {
      if (agreed || !mayLoseByClosing()) return;
      event.preventDefault();
      void ask();
    }
    window.addEventListener('beforeunload', hold);
    return () => window.removeEventListener('beforeunload', hold);
  }, []);

  useEffect(() => nameInQuitQuestion(() => (hasUnsaved() ? { text: t('common.quitting.written') } : undefined)), [t]);

  if (!question) return null;
  const { ending, step, texts, answer } = question;
  return (
    <ConfirmDialog
      key={String(step === 'unsaved')} // a question of its own: it is read out, and a held key can't pass it
      open
      danger
      overlayClassName="above-gate"
      title={t(`common.quitting.${ending}.title`)}
      confirmLabel={t(`common.quitting.${ending}.${step === 'unsaved' ? 'unsaved' : 'confirm'}`)}
      cancelLabel={t('common.cancel')}
      confirmDisabled={step === 'saving'}
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    >
      {[...new Set(texts)].map((text) => (
        <p key={text}>{text}</p>
      ))}
    </ConfirmDialog>
  );
}
