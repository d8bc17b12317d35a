import type { ImportLine } from '../../../../shared/engine/backup.ts';

/** One thing that an agent has: a setting, a server, a job, a skill, a file. */
export interface Thing {
  line: ImportLine;
  name: string;
  /** As it can be shown, without the values of secrets. */
  detail?: string;
  /** Which one it is: the same here as in an archive. */
  id: string;
  /** Tells whether two agents have the very same; it may hold secrets, and is never shown. */
  content: string;
  /**
   * When it is told that only the agent here has it: by itself for a setting, which then falls back to a default, even
   * where a new agent is compared. Whatever a conversation remembers goes with the conversation.
   */
  isMissed?: 'always' | 'never';
}
