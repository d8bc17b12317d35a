import type { CommandCatalog } from '../../../shared/dashboard/protocol.ts';
import { t } from '../../i18n/index.ts';
import { bareName, normalizeName } from './parse.ts';
import { DESKTOP_SLASH_COMMANDS, USUAL_ENGINE_COMMANDS } from './table.ts';
import type { SlashCommandDef } from './types.ts';

/** How the request for the engine's list stands. */
export type Availability = 'idle' | 'loading' | 'ready' | 'error';

export interface SlashCommandCatalog {
  readonly commands: readonly SlashCommandDef[];
  readonly availability: Availability;
  resolve(normalizedName: string): SlashCommandDef | undefined;
}

const engineCommand = (given: string, description: string): SlashCommandDef => ({
  name: normalizeName(given),
  engineName: bareName(given),
  description,
  category: 'agent',
  target: 'agent',
  takesArgs: true,
});

/** Of a name that stands twice the first counts; an alias never hides a command, and always leads to one. */
function agentCommandsFromCatalog({ pairs, categories = [], canon = {} }: CommandCatalog) {
  const commands = new Map<string, SlashCommandDef>();
  for (const [given, description] of pairs ?? categories.flatMap((category) => category.pairs ?? [])) {
    const command = engineCommand(given, description);
    if (command.name !== '' && !commands.has(command.name)) commands.set(command.name, command);
  }
  const aliases = Object.entries(canon)
    .map(([alias, target]) => ({ given: alias, alias: normalizeName(alias), target: normalizeName(target) }))
    .filter(({ alias, target }) => alias !== '' && commands.has(target) && !commands.has(alias));
  return { commands: [...commands.values()], aliases };
}

/** The application's commands and the engine's as one. Where both have a name or an alias, the application's counts. */
export function createSlashCatalog(
  engineList: CommandCatalog | undefined,
  availability: Availability,
): SlashCommandCatalog {
  const engine = engineList ? agentCommandsFromCatalog(engineList) : { commands: USUAL_ENGINE_COMMANDS, aliases: [] };
  const commands: SlashCommandDef[] = [];
  const byName = new Map<string, SlashCommandDef>();
  function offer(command: SlashCommandDef): void {
    if (byName.has(command.name)) return;
    commands.push(command);
    for (const name of [command.name, ...(command.aliases ?? [])]) byName.set(name, command);
  }
  for (const command of [...DESKTOP_SLASH_COMMANDS, ...engine.commands]) offer(command);

  for (const { given, alias, target } of engine.aliases) {
    const command = byName.get(target);
    // The engine means its own command of that name, which only the alias still reaches.
    if (command?.target !== 'agent') offer(engineCommand(given, t('turns.commands.engineAlias', undefined, { alias })));
    else if (!byName.has(alias)) byName.set(alias, command);
  }
  return { commands, availability, resolve: (name) => byName.get(name) };
}
