import { memo, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { type Transcript, useTranscript } from '../transport/index.ts';
import './prose.css';
import './steps.css';
import './transcript.css';
import { layoutTurns, type Turn, turnsOutOfSight } from './layout.ts';
import { TurnView } from './turn.tsx';

export interface MessageListProps {
  transcript: Transcript;
  /** The turn that is shown first; nothing for the latest. */
  firstTurn: number | undefined;
  isLoading: boolean;
  toolProgress: string | null;
  /** The user's answer to a question of the agent's. */
  onAnswer: (answer: string) => Promise<void>;
}

/** Turns lie in stretches, so that the browser has few boxes to watch, however long the conversation is. */
const STRETCH_TURNS = 20;

/** A tab's conversation. Turns are drawn when the user comes near them, and the browser skips what is off screen. */
export const MessageList = memo(function MessageList(props: MessageListProps) {
  const { transcript, firstTurn, isLoading, toolProgress, onAnswer } = props;
  const rows = useTranscript(transcript);
  const before = useRef<readonly Turn[]>([]);
  const turns = useMemo(() => layoutTurns(rows, before.current), [rows]);
  useLayoutEffect(() => {
    before.current = turns;
  }, [turns]);
  const [outOfSight] = useState(() => turnsOutOfSight(turns, firstTurn));

  const draw = (turn: Turn) => {
    const active = isLoading && turn === turns.at(-1);
    return (
      <TurnView
        key={turn.id}
        turn={turn}
        isNear={!outOfSight.has(turn.id)}
        active={active}
        progress={active ? toolProgress : null}
        onAnswer={onAnswer}
      />
    );
  };
  return Array.from({ length: Math.ceil(turns.length / STRETCH_TURNS) }, (_, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: turns only come at the end.
    <div key={index} className="stretch">
      {turns.slice(index * STRETCH_TURNS, (index + 1) * STRETCH_TURNS).map(draw)}
    </div>
  ));
});
