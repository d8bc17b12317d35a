import { type KeyboardEvent, memo, useEffectEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import { CLOSED_TAB_ANSWER } from '../../../shared/chat/question.ts';
import { useI18n } from '../../i18n/index.ts';
import { Button, TextArea, useSettled, useUnsavedForm } from '../../ui/index.ts';
import { useMounted } from '../../use-mounted.ts';
import type { ClarifyMessage } from '../rows/index.ts';
import { useOneAtATime } from '../use-one-at-a-time.ts';
import './questions.css';

/** Tells the engine to go on and decide by itself. */
const SKIP_ANSWER = '';

interface ClarifyCardProps {
  msg: ClarifyMessage;
  /** False when the answer didn't get through. Whoever takes it closes the question's row. */
  onAnswer(requestId: string, answer: string): Promise<boolean>;
  /** Takes what was being typed when the question ran out, or was scrolled out of the list. */
  onAnswerLeft(text: string): void;
}

/** A question of the agent's, and once it is over, its answer. */
export const ClarifyCard = memo(function ClarifyCard(props: ClarifyCardProps) {
  const { msg } = props;
  const { t } = useI18n();
  if (!msg.resolved) return <OpenQuestion {...props} />;
  const own = msg.answer?.trim() && msg.answer !== CLOSED_TAB_ANSWER;
  const nobodys = t(msg.unanswered ? 'turns.unanswered' : 'chat.clarify.skipped');
  return (
    <section className="card ask answered question">
      {msg.question && <h3 dir="auto">{msg.question}</h3>}
      <p className="soft" dir="auto">
        {own ? msg.answer : nobodys}
      </p>
    </section>
  );
});

function OpenQuestion({ msg: { requestId, question, choices }, onAnswer, onAnswerLeft }: ClarifyCardProps) {
  const { t } = useI18n();
  const titleId = useId();
  const [typed, setTyped] = useState('');
  const [failed, setFailed] = useState(false);
  const [busy, run] = useOneAtATime();
  const isSettled = useSettled();
  const handedOver = useRef(false);
  const isThere = useMounted();

  const isTyped = typed.trim() !== '';
  useUnsavedForm(isTyped && !busy);

  const leave = useEffectEvent(() => {
    if (!handedOver.current && isTyped) onAnswerLeft(typed);
  });
  // Where the whole page goes, its text field is there only until its layout effects have ended.
  useLayoutEffect(() => () => leave(), []);

  function submit(answer: string) {
    run(async () => {
      setFailed(false);
      handedOver.current = true;
      handedOver.current = await onAnswer(requestId, answer);
      setFailed(!handedOver.current);
      if (!handedOver.current && isTyped && !isThere()) onAnswerLeft(typed);
    });
  }

  /** The buttons of answers that need no typing: a press meant for what stood there before gives none. */
  const ready = (answer: string) => ({
    'aria-disabled': busy || !isSettled || undefined,
    onClick: () => isSettled && submit(answer),
  });

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.nativeEvent.isComposing) return;
    event.preventDefault();
    submit(typed);
  }

  return (
    <section className="card ask question" aria-labelledby={titleId}>
      <span className="note">
        <span className="dot" />
        {t('chat.clarify.awaitingAnswer')}
      </span>
      <h3 id={titleId} dir="auto">
        {question || t('chat.clarify.defaultQuestion')}
      </h3>
      {choices.length === 0 && (
        <TextArea
          rows={3}
          dir="auto"
          value={typed}
          readOnly={busy}
          aria-labelledby={titleId}
          placeholder={t('chat.clarify.placeholder')}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={onKeyDown}
        />
      )}
      <div>
        {[...new Set(choices)].map((choice) => (
          <Button key={choice} {...ready(choice)}>
            {choice}
          </Button>
        ))}
        {choices.length === 0 && (
          <Button kind="primary" disabled={!isTyped} aria-disabled={busy || undefined} onClick={() => submit(typed)}>
            {t('chat.clarify.send')}
          </Button>
        )}
        <Button kind="quiet" {...ready(SKIP_ANSWER)}>
          {t('chat.clarify.skip')}
        </Button>
      </div>
      {failed && (
        <p className="error" role="alert">
          {t('chat.clarify.error')}
        </p>
      )}
    </section>
  );
}
