/*
 * Defines the commands that the application brings along, and the engine commands assumed until
 * the real list is there. Small builders make the definitions: acts for those that do something
 * silently, tells for those that answer with text, and asksModel for those that become a prompt.
 * Their functions run inside handleSlashCommand, so they refuse by throwing, and the message
 * reaches the user. The turn commands have no function here, as the dispatch merely refuses them.
 */
import type { turnsEn } from '../../../shared/i18n/en/turns.ts';
import { t } from '../../i18n/index.ts';
import { raise } from '../../window-events.ts';
import { renderSlashHelp } from './help.ts';
import { showMemory, showPersona, showSkills, showToolsets, showUsage, showVersions, toggleFastMode } from './local.ts';
import type { CommandCategory, SlashCommandDef, SlashContext } from './types.ts';

/**
 * With uiAction set, runCommand leaves the typed command out of the transcript.
 */
const acts = (
  name: string,
  category: CommandCategory,
  act: (context: SlashContext, args: string) => unknown,
): SlashCommandDef => ({
  name,
  category,
  target: 'desktop',
  uiAction: true,
  async execute(context, args) {
    // Awaited so that a late failure is still reported; the act's own result is dropped, or it
    // would be shown as an answer.
    await act(context, args);
    return undefined;
  },
});

const tells = (name: string, execute: (context: SlashContext) => string | Promise<string>): SlashCommandDef => ({
  name,
  category: 'info',
  target: 'desktop',
  execute,
});

/** For what lies on this computer: an engine behind an address has its own, and shows none of it. */
const unlessRemote =
  <Result>(act: (context: SlashContext) => Result) =>
  (context: SlashContext): Result => {
    // The dispatch knows this exact message and replaces it with a translated one, so the two must
    // change together.
    if (context.mode === 'remote') throw new Error('not-available');
    return act(context);
  };

/**
 * The name serves as both command and page: "/kanban" goes to "kanban".
 */
const opensPage = (name: string) => acts(name, 'info', () => raise('navigation:goto', name));

/**
 * The key type admits no name without a prompt text.
 */
const asksModel = (name: keyof typeof turnsEn.commands.prompts): SlashCommandDef => ({
  name,
  category: 'tools',
  target: 'model',
  format({ attachments }, args) {
    // Attachments alone are enough to go on. Then args is empty, and the trim below takes off the
    // blank line left after the prompt.
    if (args === '' && attachments.length === 0) throw new Error(t('turns.commands.needsWords', undefined, { name }));
    return `${t(`turns.commands.prompts.${name}`)}\n\n${args}`.trim();
  },
});

function explainSelection({ selectedText }: SlashContext, args: string): string {
  // Read when the command runs, not when the table is built. A selection of blanks counts as none.
  const selected = selectedText().trim();
  if (selected === '') throw new Error(t('turns.commands.needsSelection'));
  // With the m flag, ^ matches at each line start, so a selection of two lines, "a" and "b",
  // becomes "> a" and "> b" and stays one quotation. Empty args leave blank lines at the end,
  // which the trim removes.
  return [t('turns.commands.prompts.explain-selection'), selected.replace(/^/gm, '> '), args].join('\n\n').trim();
}

/** The application's own commands. The menu, the help and the dispatch all go by this table. */
export const DESKTOP_SLASH_COMMANDS: readonly SlashCommandDef[] = [
  acts('new', 'chat', ({ onNewChat }) => onNewChat()),
  acts('clear', 'chat', ({ onClear }) => onClear()),
  { name: 'btw', aliases: ['bg', 'background'], category: 'chat', target: 'turn', takesArgs: true },
  { name: 'approve', category: 'chat', target: 'turn', takesArgs: false },
  { name: 'deny', category: 'chat', target: 'turn', takesArgs: false },
  acts('fast', 'agent', unlessRemote(toggleFastMode)),
  acts('model', 'agent', () => raise('model-picker:open')),
  ...(['web', 'image', 'browse', 'code', 'file', 'shell'] as const).map(asksModel),
  { name: 'explain-selection', category: 'tools', target: 'model', format: explainSelection },
  { ...tells('help', ({ commands }) => renderSlashHelp(commands)), aliases: ['commands'] },
  tells('usage', showUsage),
  tells('persona', unlessRemote(showPersona)),
  tells('memory', unlessRemote(showMemory)),
  tells('tools', unlessRemote(showToolsets)),
  tells('skills', unlessRemote(showSkills)),
  tells('version', showVersions),
  acts('settings', 'info', ({ openSettings }, section) => openSettings(section || undefined)),
  ...['agents', 'discover', 'providers', 'schedules', 'kanban', 'gateway'].map(opensPage),
];

/** What engines usually know. It stands in until the engine has given its own list. */
export const USUAL_ENGINE_COMMANDS: readonly SlashCommandDef[] = [
  ...['status', 'reset', 'compact', 'compress', 'undo', 'retry', 'debug', 'goal'],
  ...['learn', 'steer', 'queue', 'update', 'reload-skills', 'curator'],
].map((name) => ({ name, category: 'agent', target: 'agent', takesArgs: true }));
