import { useCallback, useEffect, useState } from 'react';
import { useLatest } from '../../use-latest.ts';
import type { Loaded } from './lists.ts';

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

  useEffect(() => void load(), [load]);
  return [loaded, load];
}
