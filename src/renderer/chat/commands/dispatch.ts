/*
 * Looks a typed command up in the catalog and goes by the target found there: desktop commands run
 * here, model commands become a prompt, turn commands are refused, and agent commands go to the
 * engine as text. What a command throws or rejects with is caught and becomes an error result, so
 * runCommand can go by the result's type alone.
 */
import { t } from '../../i18n/index.ts';
import { sendFailureText } from '../failures/index.ts';
import type { SlashCommandCatalog } from './catalog.ts';
import type { ParsedCommand } from './parse.ts';
import type { SlashContext } from './types.ts';

/** "prompt": the command stands for a prompt, which goes to the model with the attachments. */
type SlashCommandResult =
  | { type: 'handled'; output?: string }
  | { type: 'error'; message: string }
  | { type: 'prompt'; prompt: string; output?: string };

/**
 * While the list is loading or couldn't be had, the name may still exist, so the user reads that
 * instead of being told it is unknown.
 */
const UNRESOLVED = {
  loading: 'chat.commandCatalog.loading',
  error: 'chat.commandCatalog.unavailable',
  idle: 'chat.commandCatalog.unknown',
  ready: 'chat.commandCatalog.unknown',
};

/** Carries out a command where it belongs: in the interface, in the engine, or by making a prompt of it. */
export async function handleSlashCommand(
  command: ParsedCommand,
  catalog: SlashCommandCatalog,
  context: SlashContext,
): Promise<SlashCommandResult> {
  const definition = catalog.resolve(command.normalizedName);
  const refused = (key: string) => ({ type: 'error', message: t(key, undefined, { name: command.name }) }) as const;
  try {
    switch (definition?.target) {
      case undefined:
        return refused(UNRESOLVED[catalog.availability]);
      case 'desktop':
        return { type: 'handled', output: await definition.execute(context, command.args) };
      case 'model':
        return { type: 'prompt', prompt: definition.format(context, command.args) };
      case 'turn':
        // Only one that can't be taken as it stands comes here.
        return refused(definition.takesArgs ? 'turns.commands.needsWords' : 'turns.commands.noAttachments');
      default:
        // The await keeps a rejection inside this try; a bare promise would pass the catch by.
        // Attachments are refused because executeAgentSlash takes nothing but text.
        return context.attachments.length > 0
          ? refused('turns.commands.noAttachments')
          : await executeAgentCommand(definition?.engineName ?? command.normalizedName, command.args, context);
    }
  } catch (error) {
    // unlessRemote in the table throws "not-available" as a mark, which gets its wording and the
    // command's name here.
    const message = sendFailureText(error);
    return message === 'not-available' ? refused('turns.commands.notAvailable') : { type: 'error', message };
  }
}

async function executeAgentCommand(name: string, args: string, context: SlashContext): Promise<SlashCommandResult> {
  const printed: string[] = [];
  // Without args, the trim makes "/status" of "/status ".
  const outcome = await context.executeAgentSlash(`/${name} ${args}`.trim(), (text) => printed.push(text));
  if (outcome.kind === 'error') return { type: 'error', message: outcome.message };
  const output = printed.join('\n');
  return outcome.kind === 'done' ? { type: 'handled', output } : { type: 'prompt', prompt: outcome.message, output };
}
