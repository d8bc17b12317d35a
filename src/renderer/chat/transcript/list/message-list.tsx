/*
 * Draws a conversation as a window of units between two spacers. Rows from the transcript become a
 * timeline, `useUnitWindow` picks the span to draw and the heights of the spacers, and `KeepPlace`
 * holds the reader's position when that span changes. While a turn runs, a trailing line may
 * follow the units.
 */
import { memo, type Ref, useImperativeHandle, useLayoutEffect, useMemo, useRef } from 'react';
import { useReasoningDisplay } from '../../../settings/index.ts';
import { type Transcript, useTranscript } from '../../transport/index.ts';
import type { RowActions } from '../actions.ts';
import { KeepPlace } from './keep-place.tsx';
import { PlainUnits } from './plain-units.tsx';
import { TrailingLine } from './trailing-line.tsx';
import { Unit } from './unit.tsx';
import { growingUnit, isFromUser, runningUnits, type Timeline, timelineUnits } from './units.ts';
import type { ChatScroll } from './use-chat-scroll.ts';
import { type ChatScrollPosition, useUnitWindow } from './use-unit-window.ts';

export interface ListHandle {
  jumpTo(messageId: string): void;
}

export interface MessageListProps {
  ref?: Ref<ListHandle>;
  scroll: ChatScroll;
  transcript: Pick<Transcript, 'rows' | 'subscribe'>;
  isLoading: boolean;
  toolProgress: string | null;
  /** The engine waits for the user, by a card below the list. */
  requestWaits: boolean;
  actions: RowActions;
  /** Read once, when the list first stands. */
  restorePosition?: ChatScrollPosition;
  onLeave(position: ChatScrollPosition): void;
}

/** A tab's conversation. Only the units around what is read are drawn; two spacers stand for all others. */
export const MessageList = memo(function MessageList(props: MessageListProps) {
  const { ref, scroll, transcript, isLoading, toolProgress, requestWaits, actions } = props;
  const rows = useTranscript(transcript);
  const reasoning = useReasoningDisplay();
  // The last committed timeline, from which the next one takes over unchanged units. Their
  // identity is what lets the memoized `Unit` skip a redraw.
  const before = useRef<Timeline>(undefined);
  const timeline = useMemo(() => timelineUnits(rows, reasoning !== 'hidden', before.current), [rows, reasoning]);
  // Set after the commit and not during render, so that a render React throws away never becomes
  // the basis of the next timeline.
  useLayoutEffect(() => {
    before.current = timeline;
  }, [timeline]);

  const { units } = timeline;
  const { box, start, end, above, below, searched, jumpTo } = useUnitWindow(
    units,
    scroll,
    props.restorePosition,
    props.onLeave,
  );
  useImperativeHandle(ref, () => ({ jumpTo }));

  const growing = isLoading ? growingUnit(units) : undefined;
  const draw = (unit: (typeof units)[number], offset: number) => {
    // `draw` gets a position within the slice, but neighbours are looked up in the whole list:
    // with `start` at 40, the first drawn unit is compared with unit 39, though that one isn't
    // drawn. Otherwise its classes, and with them its height, could change as the window moves.
    const index = start + offset;
    const isLast = index === units.length - 1;
    return (
      <Unit
        key={unit.id}
        unit={unit}
        opensRun={index === 0 || isFromUser(units[index - 1]) !== isFromUser(unit)}
        endsTurn={isLast || isFromUser(units[index + 1])}
        isLast={isLast}
        isLoading={isLoading}
        grows={unit === growing}
        requestWaits={isLast && requestWaits}
        reasoningOpen={reasoning === 'expanded'}
        actions={actions}
      />
    );
  };
  // `KeepPlace` measures and corrects only when this string changes, so a word streamed into a
  // drawn unit costs no measuring here. During a search the plain words of the undrawn units
  // replace both spacers.
  return (
    <KeepPlace scroll={scroll} window={box} shape={`${start} ${end} ${above} ${searched}`}>
      {searched ? (
        <PlainUnits units={units.slice(0, start)} />
      ) : (
        <div className="spacer" style={{ blockSize: above }} aria-hidden="true" />
      )}
      <div ref={box}>{units.slice(start, end).map(draw)}</div>
      {searched ? (
        <PlainUnits units={units.slice(end)} />
      ) : (
        <div className="spacer" style={{ blockSize: below }} aria-hidden="true" />
      )}
      {isLoading && !requestWaits && <TrailingLine turn={runningUnits(units)} progress={toolProgress} />}
    </KeepPlace>
  );
});
