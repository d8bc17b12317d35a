/*
 * Reads a profile's saved models and its default route while they are wanted, and again whenever
 * the library reports a change.
 */
import { useCallback, useEffect } from 'react';
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { type Reading, useReading } from '../../use-reading.ts';

/** The saved models, and the profile's default route where that can be read. */
export type Library = Reading<{ rows: ListedModel[]; active?: ModelConfig }>;

export function useLibrary(profile: string, visible: boolean): Library {
  const read = useCallback(async () => {
    // A failed list fails the whole reading; a failed default route only leaves `active`
    // undefined.
    const [rows, active] = await Promise.all([
      window.ostrelAPI.listModels(profile),
      window.ostrelAPI.getModelConfig(profile).catch(() => undefined), // It only marks a row.
    ]);
    return { rows, active };
  }, [profile]);
  const library = useReading(read, { wanted: visible });
  const { reload } = library;
  // What the subscription returns becomes the effect's cleanup, run when the page is hidden or
  // goes.
  useEffect(
    () => (visible ? window.ostrelAPI.onModelLibraryChanged(() => void reload()) : undefined),
    [visible, reload],
  );
  return library;
}
