/*
 * Draws an agent's question as a card that is either open, with a waiting note and a button for
 * each choice, or resolved, with the answer if there is one. The card stores no answer: a press
 * hands the choice's own text to `onAnswer`, and the buttons go once `row` arrives as resolved.
 */
import { memo } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { Button } from '../../../ui/index.ts';
import type { ClarifyMessage } from '../../rows/index.ts';
import { useOneAtATime } from '../../use-one-at-a-time.ts';

/** A question of the agent's. The next message answers it; so does a press on one of its choices. */
export const Clarify = memo(function Clarify({
  row,
  onAnswer,
}: {
  row: ClarifyMessage;
  onAnswer: (answer: string) => Promise<void>;
}) {
  const { t } = useI18n();
  // One flag serves the whole card, so while it is set the other choices are disabled too.
  const [busy, answer] = useOneAtATime();
  return (
    <section className="card ask">
      {!row.resolved && (
        <span className="note">
          <span className="dot" />
          {t('chat.clarify.awaitingAnswer')}
        </span>
      )}
      <h3>{row.question || t('chat.clarify.defaultQuestion')}</h3>
      {row.resolved
        ? row.answer && <p className="soft">{row.answer}</p>
        : row.choices.length > 0 && (
            <div>
              {row.choices.map((choice) => (
                <Button key={choice} disabled={busy} onClick={() => answer(() => onAnswer(choice))}>
                  {choice}
                </Button>
              ))}
            </div>
          )}
    </section>
  );
});
