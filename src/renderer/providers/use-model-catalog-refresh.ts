/*
 * Asks for the profile's catalog on mount, once a minute, and on each return to the window; a
 * change of sign-in or connection first invalidates the refresh.
 */
import { useEffect } from 'react';
import { all, onWindowEvent } from '../window-events.ts';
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
    const off = all(
      onWindowEvent('focus', refresh),
      onWindowEvent('visibilitychange', refresh),
      onWindowEvent('auth:changed', startOver),
      window.ostrelAPI.onConnectionConfigChanged(startOver),
    );
    const timer = setInterval(refresh, INTERVAL_MS);
    refresh();
    // Runs on unmount and before the effect starts again for another profile, so no timer or
    // listener goes on asking for the former one.
    return () => {
      invalidateCatalogRefresh();
      clearInterval(timer);
      off();
    };
  }, [profile]);
}
