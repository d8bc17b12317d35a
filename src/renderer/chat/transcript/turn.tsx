/*
 * Draws one turn: the question, then the agent's units, then either a waiting line or the button
 * and time below a finished answer. A turn that isn't near starts as an empty box and is filled
 * once the browser says that it no longer skips it; from then on it stays drawn. Each unit goes to
 * the component for its kind, and only the last unit of a running turn is told that it is active.
 */
import { memo, startTransition, useEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { CopyButton, Icon } from '../../ui/index.ts';
import { isBubbleMessage } from '../rows/index.ts';
import type { Turn, Unit } from './layout.ts';
import { Reasoning } from './reasoning.tsx';
import { Answer, Clarify, GoalStatus, Notice, Question } from './rows.tsx';
import { Time } from './time.tsx';
import { pairToolSteps, stepState } from './tool-step.ts';
import { ToolSteps } from './tool-steps.tsx';

export interface TurnProps {
  turn: Turn;
  /** Drawn at once; another turn waits until the user comes near it. */
  isNear: boolean;
  /** This turn is running. */
  active: boolean;
  /** What the engine says it is doing; only a running turn has it. */
  progress: string | null;
  onAnswer: (answer: string) => Promise<void>;
}

/** A question and all that the agent did for it. */
export const TurnView = memo(function TurnView({ turn, isNear, active, progress, onAnswer }: TurnProps) {
  const { question, units } = turn;
  // `isNear` counts for the first render only, since later values don't reach the state. After
  // that the event below is what draws the turn.
  const [drawn, setDrawn] = useState(isNear);
  const box = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const element = box.current;
    if (drawn || !element) return;
    // The browser tells this well before the turn comes into sight.
    const onChange = (event: Event) => {
      // The event comes in both directions, so one that says `skipped` is passed over. As a
      // transition, the drawing can be interrupted by more urgent updates.
      if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) startTransition(() => setDrawn(true));
    };
    element.addEventListener('contentvisibilityautostatechange', onChange);
    return () => element.removeEventListener('contentvisibilityautostatechange', onChange);
  }, [drawn]);

  if (!drawn) return <div className="exchange undrawn" ref={box} />;
  // Any progress text shows the line. Without one it depends on the last unit: steps that are all
  // over, or no unit at all, need the line, while a running step or a pending answer speaks for
  // itself.
  const isWaiting = active && (progress !== null || !showsWork(units.at(-1)));
  return (
    <div className="exchange">
      {question && <Question row={question} />}
      {(units.length > 0 || isWaiting) && (
        <article className="agent" aria-label="Quorvel">
          <span className="tile mark">
            <Icon name="logo" />
          </span>
          {units.map((unit) => (
            <UnitView
              key={unit.id}
              unit={unit}
              scope={question?.id ?? 'legacy'}
              active={active && unit === units.at(-1)}
              onAnswer={onAnswer}
            />
          ))}
          {isWaiting && <Waiting progress={progress} />}
          {!active && <AfterAnswer units={units} />}
        </article>
      )}
    </div>
  );
});

interface UnitProps {
  unit: Unit;
  /**
   * The question's id, or `legacy` for a turn without a question. `ToolSteps` builds its fold keys
   * from it.
   */
  scope: string;
  active: boolean;
  onAnswer: (answer: string) => Promise<void>;
}

const UnitView = memo(function UnitView({ unit, scope, active, onAnswer }: UnitProps) {
  if (unit.kind === 'steps') return <ToolSteps rows={unit.rows} scope={scope} />;
  const { row } = unit;
  // A kind that has no case of its own is drawn as an answer.
  switch (row.kind) {
    case 'reasoning':
      return <Reasoning row={row} active={active} />;
    case 'clarify':
      return <Clarify row={row} onAnswer={onAnswer} />;
    case 'goal_status':
      return <GoalStatus row={row} />;
    case 'context_compaction':
    case 'process_notification':
      return <Notice row={row} />;
    default:
      return <Answer row={row} active={active} />;
  }
});

/** Whether one can see from the turn's last piece that it goes on. */
function showsWork(unit: Unit | undefined): boolean {
  // Any step of the group will do, since an earlier one may still run after a later one has ended.
  if (unit?.kind === 'steps') return pairToolSteps(unit.rows).some((step) => stepState(step) === 'running');
  if (unit?.row.kind === 'reasoning') return true;
  return unit !== undefined && isBubbleMessage(unit.row) && unit.row.pending === true;
}

function Waiting({ progress }: { progress: string | null }) {
  const { t } = useI18n();
  return (
    <p className="waiting note soft" role="status" aria-label={progress ?? t('chat.thinking')}>
      <span className="dots" />
      {progress}
    </p>
  );
}

/** Copy and time wait below the last text until someone looks for them. */
function AfterAnswer({ units }: { units: readonly Unit[] }) {
  const { t } = useI18n();
  const texts = units.flatMap((unit) => (unit.kind === 'row' && isBubbleMessage(unit.row) ? [unit.row] : []));
  // Blank texts are left out of the copy but stay in `texts`, so the time shown is that of the
  // last message even if it is blank. If all are blank, nothing is drawn.
  const copied = texts.map((row) => row.content).filter((text) => text.trim());
  return copied.length > 0 ? (
    <div className="after">
      <CopyButton text={copied.join('\n\n')} label={t('chat.copyMessage')} />
      <Time value={texts.at(-1)?.timestamp} />
    </div>
  ) : null;
}
