import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { ChatAttachment } from '../rows/index.ts';
import type { ChatUsage, SlashOutcome } from '../transport/index.ts';

/** What a chat page lets commands see and do. */
export interface CommandHost {
  profile: string;
  /** Unknown until the connection's settings have been read. */
  mode: ConnectionMode | undefined;
  usage(): ChatUsage | null;
  /** What the user last selected in the transcript. */
  selectedText(): string;
  setFastMode(on: boolean): Promise<unknown>;
  onNewChat(): void;
  onClear(): void;
  openSettings(section?: string): void;
}

export interface SlashContext extends CommandHost {
  attachments: readonly ChatAttachment[];
  commands: readonly SlashCommandDef[];
  executeAgentSlash(command: string, sys: (text: string) => void): Promise<SlashOutcome>;
}

export type CommandCategory = 'chat' | 'agent' | 'tools' | 'info';

interface Entry {
  /** Without the slash, in lower case. */
  name: string;
  aliases?: readonly string[];
  category: CommandCategory;
  /** The engine's own words, for commands that the language's catalog doesn't describe. */
  description?: string;
}

/** Carried out by the interface; what it gives back is shown as Markdown. */
interface DesktopCommand extends Entry {
  target: 'desktop';
  /** It only opens or switches something, and leaves no row. */
  uiAction?: true;
  execute(context: SlashContext, args: string): string | undefined | Promise<string | undefined>;
}

/** Becomes a prompt, with the draft's attachments. Throws to say what it lacks. */
interface ModelCommand extends Entry {
  target: 'model';
  format(context: SlashContext, args: string): string;
}

/** "agent": the engine carries it out. "turn": a side question or a decision, which the chat handles by itself. */
interface OtherCommand extends Entry {
  target: 'agent' | 'turn';
  takesArgs: boolean;
  /** As the engine spells it, if it has told. */
  engineName?: string;
}

export type SlashCommandDef = DesktopCommand | ModelCommand | OtherCommand;
