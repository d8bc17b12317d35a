import { useEffect, useState } from 'react';
import type { CheckedRoute, ModelRoute } from '../../../shared/models/model-route.ts';
import { subscribeLoginGateRefresh } from '../../account/index.ts';
import { createLatest } from '../../latest.ts';
import { all } from '../../window-events.ts';
import { subscribeChatReadinessInvalidation } from './signals.ts';

/** Whether a chat's model can run, and if not, what is missing. */
export interface ChatReadinessResult {
  ok: boolean;
  code?: string;
  message?: string;
  /** The key that the provider needs. */
  expectedEnvKey?: string;
  /** The screen that mends it. */
  fixLocation?: string;
  /** A model that can take the place of one that is gone. */
  suggestedModel?: CheckedRoute;
  /** Nothing stops a prompt, but no model is set up that could answer it. */
  unconfigured?: boolean;
}

interface ChatReadinessInput extends ModelRoute {
  profile?: string;
  /** The conversation's own route. */
  modelOverride?: ModelRoute;
}

const READY: ChatReadinessResult = { ok: true };

/**
 * Stays "ready" until the present route's answer says otherwise: a check that can't run must not stop a chat. Nothing is
 * asked while the route isn't `known` yet.
 */
export function useChatReadiness(input: ChatReadinessInput, known = true): ChatReadinessResult {
  const { profile, modelOverride } = input;
  const route = routeKey(input);
  const override = JSON.stringify(modelOverride);
  const [held, setHeld] = useState({ route, answer: READY });

  useEffect(() => {
    if (!known) return;
    const latest = createLatest();
    async function ask() {
      const isNewest = latest.begin();
      const answer = await window.ostrelAPI
        .validateChatReadiness(profile, override && JSON.parse(override))
        .catch(() => READY);
      if (isNewest()) setHeld({ route, answer });
    }
    // What was found out about this route before another one was chosen may have changed since.
    setHeld((before) => (before.route === route ? before : { route, answer: READY }));
    void ask();
    const off = all(
      subscribeLoginGateRefresh(window.ostrelAPI, ask),
      subscribeChatReadinessInvalidation(window.ostrelAPI, ask),
    );
    return () => {
      latest.forget();
      off();
    };
  }, [route, profile, override, known]);

  return held.route === route ? held.answer : READY;
}

/** Equal for routes that get the same answer. */
function routeKey({ profile, modelOverride, provider, model, baseUrl, apiMode }: ChatReadinessInput): string {
  const mode = modelOverride ? modelOverride.apiMode : apiMode;
  const texts = [profile, provider.toLowerCase(), model, baseUrl, mode];
  return JSON.stringify(texts.map((text) => text?.trim() ?? ''));
}
