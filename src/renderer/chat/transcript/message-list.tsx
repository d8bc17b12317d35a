import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import { type Transcript, useTranscript } from '../transport/index.ts';
import './prose.css';
import './steps.css';
import './transcript.css';
import { layoutTurns, type Turn } from './layout.ts';
import { TurnView } from './turn.tsx';

export interface MessageListProps {
  transcript: Transcript;
  isLoading: boolean;
  toolProgress: string | null;
  /** The user's answer to a question of the agent's. */
  onAnswer: (answer: string) => void;
}

/** A tab's conversation. The browser skips the turns that are off screen. */
export const MessageList = memo(function MessageList(props: MessageListProps) {
  const { transcript, isLoading, toolProgress, onAnswer } = props;
  const rows = useTranscript(transcript);
  const before = useRef<readonly Turn[]>([]);
  const turns = useMemo(() => layoutTurns(rows, before.current), [rows]);
  useLayoutEffect(() => {
    before.current = turns;
  }, [turns]);

  return turns.map((turn) => {
    const active = isLoading && turn === turns.at(-1);
    return (
      <TurnView key={turn.id} turn={turn} active={active} progress={active ? toolProgress : null} onAnswer={onAnswer} />
    );
  });
});
