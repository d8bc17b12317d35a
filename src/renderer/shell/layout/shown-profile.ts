import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import { fieldsOf, jsonOf } from '../../../shared/record.ts';
import { readItem, rootScopedKey, writeItem } from '../../storage.ts';

const KEY = 'ostrel.shown-profile';

const enginesOwn = (profiles: readonly ProfileSummary[]) => profiles.find(({ isActive }) => isActive)?.id;

/** Keeps the profile that the window shows now, for the next start with this data root. */
export function keepShownProfile(shown: string, profiles: readonly ProfileSummary[]): void {
  writeItem(rootScopedKey(KEY), JSON.stringify({ shown, engine: enginesOwn(profiles) }));
}

/**
 * The profile to begin with: the one shown last, since a tab changes the window's profile and not the engine's. The
 * engine's own counts if that one is gone, or if the engine's has changed since, as after an import.
 */
export function firstProfile(profiles: readonly ProfileSummary[]): string | undefined {
  const kept = fieldsOf(jsonOf(readItem(rootScopedKey(KEY)) ?? ''));
  const shown = profiles.find(({ id }) => id === kept.shown)?.id;
  return kept.engine === enginesOwn(profiles) && shown ? shown : enginesOwn(profiles);
}
