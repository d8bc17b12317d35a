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
  onAnswer: (answer: string) => void;
}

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

  return turns.map((turn) => {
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
  });
});
