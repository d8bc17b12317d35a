import { useCallback, useEffect, useState } from 'react';
import { createStore, useStore } from '../../store.ts';
import { useLatest } from '../../use-latest.ts';
import type { Loaded } from './lists.ts';

/** Counts the actions whose page was hidden before they ended: one that was read meanwhile may lack their result. */
export const lateActions = createStore(0);

/** The installed skills and the marketplace's. Each shows as soon as it is read; only the newest load counts. */
export function useSkillLists(profile: string): [Loaded, load: () => Promise<void>] {
  const [loaded, setLoaded] = useState<Loaded>({ installed: [], catalog: [], loading: true, catalogError: false });
  const begin = useLatest();

  const load = useCallback(async () => {
    const isNewest = begin();
    const take = (changes: Partial<Loaded>) => isNewest() && setLoaded((before) => ({ ...before, ...changes }));
    take({ loading: true });
    await Promise.all([
      window.ostrelAPI.getSkillCatalog(profile).then(
        (installed) => take({ installed, installedError: undefined }),
        (cause) => take({ installed: [], installedError: { cause } }),
      ),
      window.ostrelAPI.getPlazaCatalog(profile).then(
        ({ items, error }) => take({ catalog: items, catalogError: Boolean(error) }),
        () => take({ catalog: [], catalogError: true }),
      ),
    ]);
    take({ loading: false });
  }, [profile, begin]);

  const late = useStore(lateActions);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a late action asks again.
  useEffect(() => void load(), [load, late]);
  return [loaded, load];
}
