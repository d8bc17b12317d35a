/*
 * Answers the commands that the application can carry out itself. The show functions fetch what
 * they need through the preload API or the host and return Markdown for the transcript, while
 * toggleFastMode changes a setting and returns nothing. None of them catches a failure: it goes up
 * to handleSlashCommand, which makes an error line of it.
 */
import type { Values } from '../../../shared/i18n/index.ts';
import { getLocale, t } from '../../i18n/index.ts';
import type { CommandHost } from './types.ts';

const text = <Key extends string>(key: Key, values?: Values) => t(`turns.commands.${key}`, undefined, values);
const bold = (key: string) => `**${text(key)}**`;
const titled = (key: string, ...paragraphs: string[]) => [bold(key), ...paragraphs].join('\n\n');
const list = (lines: readonly string[]) => lines.map((line) => `- ${line}`).join('\n');

export async function showMemory({ profile }: CommandHost): Promise<string> {
  const { memory, stats } = await window.ostrelAPI.readMemory(profile);
  const counts = text('memoryCounts', { sessions: stats.totalSessions, messages: stats.totalMessages });
  // The trim comes before the fallback, so a memory of nothing but blanks also reads as having no
  // entries.
  return titled('memoryTitle', memory.content.trim() || t('memory.noMemoryEntries'), `${bold('stats')} ${counts}`);
}

export async function showToolsets({ profile }: CommandHost): Promise<string> {
  const toolsets: { label: string; description: string; enabled: boolean }[] =
    await window.ostrelAPI.getToolsets(profile);
  if (toolsets.length === 0) return t('memory.noToolsetsFound');
  const lines = toolsets.map(
    (it) => `**${it.label}** — ${it.description} *${text(it.enabled ? 'enabled' : 'disabled')}*`,
  );
  return titled('toolsetsTitle', list(lines));
}

export async function showSkills({ profile }: CommandHost): Promise<string> {
  const skills: { name: string; category: string; description: string }[] =
    await window.ostrelAPI.listInstalledSkills(profile);
  if (skills.length === 0) return text('noSkills');
  return titled('skillsTitle', list(skills.map((it) => `**${it.name}** (${it.category}) — ${it.description}`)));
}

export async function showPersona({ profile }: CommandHost): Promise<string> {
  const persona = (await window.ostrelAPI.readSoul(profile)).trim();
  return persona ? titled('personaTitle', persona) : `*${text('noPersona')}*`;
}

export async function showVersions(): Promise<string> {
  // Both are asked at once, and if either fails the whole answer fails.
  const [engine, application] = await Promise.all([
    window.ostrelAPI.getOstrelVersion(),
    window.ostrelAPI.getAppVersion(),
  ]);
  // The two spaces before the line break make Markdown keep it; without them both versions would
  // run into one line.
  return `${bold('engineVersion')} ${engine ?? text('unknownVersion')}  \n${bold('appVersion')} v${application}`;
}

export function showUsage(host: CommandHost): string {
  const usage = host.usage();
  if (!usage) return t('chat.noUsageData');
  const tokens = (label: string, count: number) =>
    `${bold(label)} ${text('tokens', { tokens: count.toLocaleString(getLocale()) })}`;
  const lines = [
    tokens('promptTokens', usage.promptTokens),
    tokens('completionTokens', usage.completionTokens),
    tokens('totalTokens', usage.totalTokens),
  ];
  // Compared with undefined so that a cost of 0 still shows, as $0.0000. A cost of 0.01234 shows
  // as $0.0123.
  if (usage.cost !== undefined) lines.push(`${bold('cost')} $${usage.cost.toFixed(4)}`);
  return titled('usageTitle', list(lines));
}

export async function toggleFastMode({ profile, setFastMode }: CommandHost): Promise<void> {
  // Read anew on each call, so a change made elsewhere counts. Both "fast" and "priority" mean it
  // is on and switch it off; any other value, or none, switches it on.
  const tier = await window.ostrelAPI.getConfig('agent.service_tier', profile);
  await setFastMode(tier !== 'fast' && tier !== 'priority');
}
