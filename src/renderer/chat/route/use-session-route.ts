import { useEffect, useState } from 'react';
import type { CheckedRoute } from '../../../shared/models/model-route.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import { isNamedRoute } from './chat-route.ts';

/**
 * The route that a conversation has for itself: read back when it is opened again, kept whenever it changes.
 * Its setters never change identity.
 */
export function useSessionRoute(
  profile: string | undefined,
  initialSessionId: string | null,
  sessionId: string | null,
  activity: ChatRunActivity,
) {
  const [override, setOverride] = useState<SessionModelOverride | null>(null);
  const [loaded, setLoaded] = useState(initialSessionId === null);
  const [read] = useState(() => Promise.withResolvers<void>());
  const [{ pin, followEngine, choose, epoch, edited }] = useState(() => createSetters(setOverride));

  useEffect(() => {
    if (initialSessionId === null) return;
    const asked = epoch.current;
    let live = true;
    window.ostrelAPI
      .getSessionModelOverride(initialSessionId, profile)
      .then((stored: SessionModelOverride | null) => {
        if (live && stored && asked === epoch.current) setOverride(stored);
      })
      .catch(() => {}) // No stored route: the chat follows its profile.
      .finally(() => live && setLoaded(true));
    return () => {
      live = false;
    };
  }, [profile, initialSessionId, epoch]);

  useEffect(() => {
    if (loaded) read.resolve();
  }, [loaded, read]);

  useEffect(() => {
    if (!sessionId || !loaded || !override || activity.closing || !(activity.claimed || edited.current)) return;
    // The conversation runs on as it is; only a later restart would forget its route.
    window.ostrelAPI.setSessionModelOverride(sessionId, override, profile).catch(() => {});
  }, [profile, sessionId, loaded, override, activity, edited]);

  return { override, loaded, whenLoaded: read.promise, pin, followEngine, choose };
}

function createSetters(setOverride: (override: SessionModelOverride | null) => void) {
  /** Raised by every choice, so that a stored route that comes late doesn't undo it. */
  const epoch = { current: 0 };
  /** A tab that only looks writes nothing, until the user chooses a model in it. */
  const edited = { current: false };
  const take = (route: SessionModelOverride | null) => {
    epoch.current += 1;
    setOverride(route);
  };
  return {
    epoch,
    edited,
    /** The user's own choice; none makes the chat follow its profile again. */
    choose: (route: SessionModelOverride | null) => {
      edited.current = true;
      take(route);
    },
    pin: ({ provider, model, baseUrl, apiMode }: CheckedRoute) =>
      take({ provider, model, baseUrl, ...(apiMode !== undefined && { apiMode }) }),
    /** The engine runs another model than the one asked for: shows that one. */
    followEngine: ({ provider, model }: { provider: string; model: string }) => {
      if (isNamedRoute({ provider, model })) take({ provider, model, baseUrl: '' });
    },
  };
}
