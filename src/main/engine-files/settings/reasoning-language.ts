import { join } from 'node:path';
import { fileBytes, safeWriteFile } from '../../shared-files/index.ts';
import { changeConfig } from './config-file.ts';
import { project } from './reasoning-prompt.ts';

/** The same for every profile: with a name or a path in it, no clone and no moved folder could lose the instruction. */
const BINDING = 'quorvel-reasoning-language';

let preferenceFile: string | undefined;

/** The preference is the user's, for all data roots. Until its folder is known, no prompt is touched. */
export function keepReasoningPreferenceIn(userData: string): void {
  preferenceFile = join(userData, 'reasoning-language.json');
}

/** Whether the agent is asked to think in Chinese when the user writes Chinese; yes unless they said no. */
export function getChineseReasoningEnabled(): boolean {
  const bytes = preferenceFile && fileBytes(preferenceFile);
  return bytes ? checked(JSON.parse(bytes.toString('utf8'))?.enabled) : true;
}

/** Counts for each profile from its next engine start or new conversation on. */
export function setChineseReasoningEnabled(enabled: boolean): boolean {
  if (!preferenceFile) throw new Error('not-available');
  safeWriteFile(preferenceFile, `${JSON.stringify({ enabled: checked(enabled) })}\n`, 0o600);
  return enabled;
}

/** Brings the profile's prompt into line with the preference. Never throws: no chat may fail for the sake of this. */
export function syncChineseReasoningPrompt(profile?: string | null): void {
  if (!preferenceFile) return;
  try {
    const enabled = getChineseReasoningEnabled();
    changeConfig(profile, (text) => (text === undefined ? undefined : project(text, BINDING, enabled)));
  } catch (error) {
    console.warn('[reasoning-language] the system prompt was left as it is:', (error as Error).message);
  }
}

function checked(enabled: unknown): boolean {
  if (typeof enabled !== 'boolean') throw new Error('invalid-reasoning-language-preference');
  return enabled;
}
