export interface ParsedCommand {
  /** As typed, without the slash. */
  name: string;
  normalizedName: string;
  args: string;
  rawInput: string;
}

const BACKGROUND_COMMANDS = ['btw', 'bg', 'background'];
const RENDERER_NATIVE_SLASH = ['approve', 'deny'] as const;

export const bareName = (name: string): string => name.trim().replace(/^\/+/, '');
/** The application knows commands in any case; the engine doesn't. */
export const normalizeName = (name: string): string => bareName(name).toLowerCase();

/** Nothing for a text that is a message: a first word with a second slash is a path, and a lone slash no name. */
export function parseSlashCommand(rawInput: string): ParsedCommand | undefined {
  const [, name, args = ''] = /^\/([^\s/]+)(?:\s(.*))?$/s.exec(rawInput) ?? [];
  return name === undefined ? undefined : { name, normalizedName: normalizeName(name), args: args.trim(), rawInput };
}

/** The question of a side question, which may be empty; nothing for any other text. */
export function parseBackgroundCommand(text: string): string | undefined {
  const command = parseSlashCommand(text);
  return command && BACKGROUND_COMMANDS.includes(command.normalizedName) ? command.args : undefined;
}

/** The user's word on what the agent asked leave for. */
export function parseDecision(text: string): 'approve' | 'deny' | undefined {
  const name = parseSlashCommand(text)?.normalizedName;
  return RENDERER_NATIVE_SLASH.find((decision) => decision === name);
}
