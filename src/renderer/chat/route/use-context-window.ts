import { useCallback } from 'react';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { accountHintOf, contextWindowForModel } from './context-window.ts';
import type { ModelGroup } from './model-groups.ts';
import { useAnswer } from './use-answer.ts';

/** The window of a chat's route, for as long as the engine names none, and what is wrong with its account. */
export function useContextWindow(profile: string, route: SessionModelOverride, groups: readonly ModelGroup[]) {
  const { provider, model, baseUrl, apiMode } = route;
  const real = useAnswer(
    useCallback(
      async () => (model ? window.ostrelAPI.getModelContextWindow(provider, model, baseUrl, profile) : null),
      [provider, model, baseUrl, profile],
    ),
  );
  const accountHint = useAnswer(
    useCallback(async () => {
      if (provider !== 'custom' || !model) return null;
      const asked = { provider, model, baseUrl, apiMode };
      const offer = await window.ostrelAPI.getModelContextAccount({ route: asked }, profile);
      return offer && accountHintOf(offer, asked, groups);
    }, [provider, model, baseUrl, apiMode, profile, groups]),
  );
  return { window: real ?? contextWindowForModel(model), accountHint };
}
