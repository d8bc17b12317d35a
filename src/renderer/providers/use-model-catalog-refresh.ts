import { useEffect } from 'react';
import { invalidateCatalogRefresh, refreshScopedModelCatalog } from './catalog-refresh.ts';

const INTERVAL_MS = 60_000;

/** Keeps the profile's managed catalog fresh while the window can be seen. */
export function useModelCatalogRefresh(profile: string): void {
  useEffect(() => {
    function refresh(): void {
      if (!document.hidden) void refreshScopedModelCatalog(profile);
    }
    function startOver(): void {
      invalidateCatalogRefresh();
      refresh();
    }
    const listening = new AbortController();
    const { signal } = listening;
    window.addEventListener('focus', refresh, { signal });
    document.addEventListener('visibilitychange', refresh, { signal });
    window.addEventListener('auth:changed', startOver, { signal });
    const unsubscribe = window.ostrelAPI.onConnectionConfigChanged(startOver);
    const timer = setInterval(refresh, INTERVAL_MS);
    refresh();
    return () => {
      invalidateCatalogRefresh();
      clearInterval(timer);
      listening.abort();
      unsubscribe();
    };
  }, [profile]);
}
