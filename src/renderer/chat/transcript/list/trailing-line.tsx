/*
 * Shows a waiting line below a running turn when its rows give no sign of work. `turnActivity`
 * reads the state from the units, and `useSilence` adds the passing of time.
 */
import { useI18n } from '../../../i18n/index.ts';
import { classes } from '../../../ui/index.ts';
import { turnActivity, useSilence } from './turn-activity.ts';
import { AgentRow } from './unit.tsx';
import { isFromUser, type TimelineUnit } from './units.ts';

/** Says that a turn is running, whenever its rows don't. */
export function TrailingLine({ turn, progress }: { turn: readonly TimelineUnit[]; progress: string | null }) {
  const { t } = useI18n();
  const { asks, showsWork, terminal, agentSpoke, revision } = turnActivity(turn);
  const told = progress?.trim() ?? '';
  // Progress text, visible work or a failed answer blocks the timer, so `isSilent` and `told`
  // never hold together.
  const isSilent = useSilence(revision, told !== '' || showsWork || terminal);
  const isTyping = !showsWork && !agentSpoke;
  // Before the agent's first bubble the dots show at once; after it, only progress text or two
  // seconds of silence brings them back.
  if (asks || terminal || !(told || isSilent || isTyping)) return null;

  const text = isSilent ? t('chat.execution.stillWorking') : told;
  const opensRun = isFromUser(turn.at(-1));
  return (
    <div className={classes('unit', opensRun && 'opens')}>
      <AgentRow showAvatar={opensRun}>
        <p className="waiting note soft" role="status" aria-label={text || t('chat.thinking')}>
          <span className="dots" />
          {text}
        </p>
      </AgentRow>
    </div>
  );
}
