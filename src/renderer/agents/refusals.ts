import { translate } from '../../shared/i18n/index.ts';
import { getLocale } from '../i18n/index.ts';
import { plainly, refusalOf } from '../refusal.ts';

const t = (key: string, values?: Record<string, string>) => translate(key, getLocale(), values);

/** The words for what the main process said: a known code, its own sentence, or else the text of `otherwise`. */
export function explain(said: string | undefined, otherwise: string): string {
  // A mere code tells nobody anything.
  if (/^[\w.-]*$/.test(said ?? '')) return t(`profiles.refusals.${said}`, { defaultValue: t(otherwise) });
  return plainly(said as string);
}

/** Makes a profile the engine's active one. Answers nothing, or why it stayed with the one before. */
export async function switchEngineTo(profile: string): Promise<string | undefined> {
  try {
    if (await window.ostrelAPI.setActiveProfile(profile)) return undefined;
    const isGone = (await window.ostrelAPI.listProfiles())?.every(({ id }) => id !== profile);
    return t(isGone ? 'profiles.switchGone' : 'agents.switchFailed', { name: profile });
  } catch (failure) {
    return explain(refusalOf(failure), 'agents.switchFailed');
  }
}
