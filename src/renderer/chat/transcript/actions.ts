import type { ConnectionMode } from '../../../shared/engine/connection.ts';

/** What the rows let the user do. One object for a page's whole life: another one redraws every row. */
export interface RowActions {
  /** Where the engine runs. */
  mode?: ConnectionMode;
  onApprove(): Promise<unknown>;
  onDeny(): Promise<unknown>;
  /** The user's answer to a question of the agent's; false when it didn't get through. */
  onAnswer(requestId: string, answer: string): Promise<boolean>;
  /** Keeps an answer that was being typed when its card went. */
  onAnswerLeft(text: string): void;
  /** Goes to the row that tells what delegated tasks came to. */
  onOpenResult(rowId: string): void;
  /** Moves the chat to the provider "custom"; true when it did. */
  onSwitchToCustom?(provider: string): Promise<boolean>;
  onTopUp?(): void;
  /** The user has changed or deleted the chat's model: only the choice of another one helps. */
  modelGivenUp?: boolean;
  /** Leads to the field with the key of the chat's model. */
  onCheckKey?(): void;
  /** Absent where the engine's commands can't be reached. */
  onImageLimitCompact?: (() => void) | undefined;
  onImageLimitNewChat?(): void;
}
