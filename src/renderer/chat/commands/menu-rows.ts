import { describeCommand } from './help.ts';
import type { CommandCategory, SlashCommandDef } from './types.ts';

export const SLASH_COMMAND_ROW_HEIGHT = 52;
export const SLASH_COMMAND_GROUP_HEIGHT = 28;

export interface SlashMenuCommand {
  /** With its slash. */
  name: string;
  description: string;
  category: CommandCategory;
  /** Choosing it puts its name into the field, and doesn't run it. */
  takesArgs: boolean;
  /** Where its row begins in the list, in pixels. */
  top: number;
  /** The label of its group stands above it. */
  opensGroup: boolean;
}

const GROUP_OF = { turn: 'chat', desktop: 'info', model: 'tools', agent: 'agent' } as const;
const GROUP_ORDER: readonly CommandCategory[] = ['chat', 'agent', 'tools', 'info'];

/** Names are English. Whoever types another script looks for what a command does. */
const isNoName = (wanted: string) => /[^ -~]/.test(wanted);

/** The commands whose name holds what was typed, in groups. The best match leads, and with it its group. */
export function slashMenuRows(commands: readonly SlashCommandDef[], typed: string, locale: string): SlashMenuCommand[] {
  const wanted = typed.slice(1).toLowerCase();
  const rank = (command: SlashCommandDef) => {
    const { name, aliases = [] } = command;
    const names = [name, ...aliases];
    const isDescribed = isNoName(wanted) && describeCommand(command, locale).toLowerCase().includes(wanted);
    const fits = [
      names.includes(wanted),
      names.some((it) => it.startsWith(wanted)),
      name.includes(wanted),
      isDescribed,
    ];
    return fits.indexOf(true);
  };
  const order = (command: SlashCommandDef) => GROUP_ORDER.indexOf(GROUP_OF[command.target]);
  const found = commands.filter((it) => rank(it) !== -1).toSorted((a, b) => rank(a) - rank(b) || order(a) - order(b));

  let bottom = 0;
  return [...Map.groupBy(found, (command) => GROUP_OF[command.target])].flatMap(([category, group]) =>
    group.map((command, index) => {
      const top = bottom + (index === 0 ? SLASH_COMMAND_GROUP_HEIGHT : 0);
      bottom = top + SLASH_COMMAND_ROW_HEIGHT;
      const takesArgs = 'takesArgs' in command ? command.takesArgs : command.target === 'model';
      return {
        name: `/${command.name}`,
        description: describeCommand(command, locale),
        category,
        takesArgs,
        top,
        opensGroup: index === 0,
      };
    }),
  );
}
