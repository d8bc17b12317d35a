import { t } from '../../i18n/index.ts';
import type { CommandCategory, SlashCommandDef } from './types.ts';

const CATEGORY_LABELS: Record<CommandCategory, string> = {
  chat: 'chat.categoryChat',
  agent: 'chat.categoryAgent',
  tools: 'chat.categoryTools',
  info: 'chat.categoryInfo',
};

/** The menu's own wording where the language has one, else the command's general one. */
export function describeCommand({ name, description }: SlashCommandDef, locale?: string): string {
  const key = `chat.commandMenu.descriptions.${name}`;
  const worded = description ?? t(key, locale);
  return worded === key ? t(`chat.commands.${name}`, locale) : worded;
}

export function renderSlashHelp(commands: readonly SlashCommandDef[]): string {
  const groups = Object.entries(CATEGORY_LABELS).flatMap(([category, label]) => {
    const lines = commands
      .filter((it) => it.category === category)
      .map((it) => `- \`/${it.name}\` — ${describeCommand(it)}`);
    return lines.length === 0 ? [] : [`**${t(label)}**`, lines.join('\n')];
  });
  return [`**${t('chat.availableCommands')}**`, ...groups].join('\n\n');
}
