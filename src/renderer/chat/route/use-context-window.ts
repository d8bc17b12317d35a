import { useCallback } from 'react';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { useReading } from '../../use-reading.ts';
import { accountHintOf, contextWindowForModel } from './context-window.ts';
import type { ModelGroup } from './model-groups.ts';

/** What was said of one route is never shown for another. These only add detail, so a failure is let pass. */
const OF_ONE_ROUTE = { staysMeanwhile: false };

/** The window of a chat's route, for as long as the engine names none, and what is wrong with its account. */
export function useContextWindow(profile: string, route: SessionModelOverride, groups: readonly ModelGroup[]) {
  const { provider, model, baseUrl, apiMode } = route;
  const { value: real } = useReading(
    useCallback(
      async () => (model ? window.ostrelAPI.getModelContextWindow(provider, model, baseUrl, profile) : null),
      [provider, model, baseUrl, profile],
    ),
    OF_ONE_ROUTE,
  );
  const { value: offer } = useReading(
    useCallback(async () => {
      if (provider !== 'custom' || !model) return null;
      return window.ostrelAPI.getModelContextAccount({ route: { provider, model, baseUrl, apiMode } }, profile);
    }, [provider, model, baseUrl, apiMode, profile]),
    OF_ONE_ROUTE,
  );
  return {
    window: real ?? contextWindowForModel(model),
    accountHint: offer ? accountHintOf(offer, route, groups) : undefined,
  };
}
