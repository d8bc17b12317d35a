/*
 * Draws one unit of the list: a frame with classes for its place among its neighbours, and inside
 * it the component for its kind. Units of the agent's side are wrapped in `AgentRow`, those of the
 * user stand bare. All that depends on neighbours comes in as props, since a unit can't know what
 * is drawn around it.
 */
import { memo, type ReactNode } from 'react';
import { classes, Icon } from '../../../ui/index.ts';
import { SubagentProgress } from '../../delegation/index.ts';
import { ClarifyCard } from '../../questions/index.ts';
import type { RowActions } from '../actions.ts';
import { MessageRow } from '../message/message-row.tsx';
import { GoalStatus, HistoryNoticeRow } from '../message/notes.tsx';
import { ReasoningRow } from '../message/reasoning.tsx';
import { ToolActivityGroup } from '../steps/group.tsx';
import { isFromUser, type TimelineUnit } from './units.ts';

interface UnitProps {
  unit: TimelineUnit;
  /** The one before it is the other side's. */
  opensRun: boolean;
  /**
   * Also true for the last unit of the list, which has nothing after it.
   */
  endsTurn: boolean;
  isLast: boolean;
  isLoading: boolean;
  /** The running turn goes on here. */
  grows: boolean;
  /**
   * Set by the list for its last unit alone, so a card that opens or closes redraws no other unit
   * by this prop.
   */
  requestWaits: boolean;
  reasoningOpen: boolean;
  /**
   * `Unit` compares its props by identity, so a new object here redraws every drawn unit.
   */
  actions: RowActions;
}

/** One piece of the list. Its height doesn't depend on whether its neighbours are drawn. */
export const Unit = memo(function Unit(props: UnitProps) {
  const { unit, opensRun, endsTurn } = props;
  const isUser = isFromUser(unit);
  return (
    <div
      className={classes('unit', isUser && 'from-user', opensRun && 'opens', endsTurn && 'ends-turn')}
      data-unit={unit.id}
    >
      {isUser ? content(props) : <AgentRow showAvatar={opensRun}>{content(props)}</AgentRow>}
    </div>
  );
});

/**
 * Tool groups and delegations carry `items` and have no `msg`, so they must return before `msg` is
 * read.
 */
function content({ unit, isLast, isLoading, grows, requestWaits, reasoningOpen, actions }: UnitProps): ReactNode {
  if (unit.kind === 'tool_group') return <ToolActivityGroup items={unit.items} scopeId={unit.turnScope} />;
  if (unit.kind === 'delegation') return <SubagentProgress messages={unit.items} onOpenResult={actions.onOpenResult} />;
  const { msg } = unit;
  switch (msg.kind) {
    case 'reasoning':
      // Thoughts count as active only in the unit where the running turn goes on; earlier ones are
      // at rest even while loading.
      return <ReasoningRow msg={msg} active={grows} expanded={reasoningOpen} />;
    case 'clarify':
      return <ClarifyCard msg={msg} onAnswer={actions.onAnswer} onAnswerLeft={actions.onAnswerLeft} />;
    case 'goal_status':
      return <GoalStatus msg={msg} />;
    case 'context_compaction':
    case 'process_notification':
      return <HistoryNoticeRow msg={msg} />;
    // Ordinary messages of both sides end up here, and so does any kind without a case of its own.
    default:
      return (
        <MessageRow
          msg={msg}
          isLast={isLast}
          isLoading={isLoading}
          grows={grows}
          requestWaits={requestWaits}
          actions={actions}
        />
      );
  }
}

/** The agent writes on the page, in a column beside its mark. */
export function AgentRow({ showAvatar, children }: { showAvatar: boolean; children: ReactNode }) {
  // Only the unit that opens a run has the mark and the label, so an answer of several units is
  // announced by name once.
  return (
    <article className="agent" aria-label={showAvatar ? 'Quorvel' : undefined}>
      {showAvatar && (
        <span className="tile mark">
          <Icon name="logo" />
        </span>
      )}
      {children}
    </article>
  );
}
