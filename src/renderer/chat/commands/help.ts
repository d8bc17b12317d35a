/*
 * Words the commands for the reader: describeCommand finds one command's description in a locale,
 * and renderSlashHelp lists the commands as Markdown under their category headings. The menu uses
 * the same descriptions, but groups by target instead of category.
 */
import { getLocale, t } from '../../i18n/index.ts';
import type { CommandCategory, SlashCommandDef } from './types.ts';

const CATEGORY_LABELS: Record<CommandCategory, string> = {
  chat: 'chat.categoryChat',
  agent: 'chat.categoryAgent',
  tools: 'chat.categoryTools',
  info: 'chat.categoryInfo',
};

/** The menu's own wording, else the command's general one. What the engine says of its commands is in English only. */
export function describeCommand({ name, description }: SlashCommandDef, locale: string = getLocale()): string {
  if (description !== undefined && locale === 'en') return description;
  // A text equal to its key counts as untranslated. So "usage" tries its menu key, then its
  // general key, then the given description, and ends at "/usage".
  const keys = [`chat.commandMenu.descriptions.${name}`, `chat.commands.${name}`];
  return keys.map((key) => t(key, locale)).find((text) => !keys.includes(text)) ?? description ?? `/${name}`;
}

export function renderSlashHelp(commands: readonly SlashCommandDef[]): string {
  const groups = Object.entries(CATEGORY_LABELS).flatMap(([category, label]) => {
    const lines = commands
      .filter((it) => it.category === category)
      .map((it) => `- \`/${it.name}\` — ${describeCommand(it)}`);
    // An empty category yields nothing, so no heading stands without lines.
    return lines.length === 0 ? [] : [`**${t(label)}**`, lines.join('\n')];
  });
  return [`**${t('chat.availableCommands')}**`, ...groups].join('\n\n');
}
