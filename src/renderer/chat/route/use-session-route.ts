import { useEffect, useLayoutEffect, useState } from 'react';
import type { CheckedRoute } from '../../../shared/models/model-route.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { createLatest } from '../../latest.ts';
import { raise } from '../../window-events.ts';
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
  const [override, setOverride] = useState((initialSessionId === null && activity.choices.route) || null);
  const [loaded, setLoaded] = useState(initialSessionId === null);
  const [read] = useState(() => Promise.withResolvers<void>());
  const [{ beginAnew, pin, followEngine, choose, note, reading, edited }] = useState(() =>
    createSetters(setOverride, activity, override !== null),
  );

  useLayoutEffect(() => {
    if (sessionId === null) beginAnew();
  });

  useEffect(() => {
    if (initialSessionId === null) return;
    const isWanted = reading.begin();
    let live = true;
    window.ostrelAPI
      .getSessionModelOverride(initialSessionId, profile)
      .then((stored: SessionModelOverride | null) => {
        if (live && stored && isWanted()) setOverride(stored);
      })
      .catch(() => {}) // No stored route: the chat follows its profile.
      .finally(() => live && setLoaded(true));
    return () => {
      live = false;
    };
  }, [profile, initialSessionId, reading]);

  useEffect(() => {
    if (loaded) read.resolve();
  }, [loaded, read]);

  useEffect(() => {
    if (!sessionId || !loaded || !override || activity.closing || !(activity.claimed || edited.current)) return;
    // The conversation runs on as it is; only a later restart would forget its route.
    window.ostrelAPI.setSessionModelOverride(sessionId, override, profile).catch(() => {});
  }, [profile, sessionId, loaded, override, activity, edited]);

  /** The user has chosen the route, rather than that the engine has proved it. */
  const isChosen = () => override !== null && edited.current;
  return { override, loaded, whenLoaded: read.promise, isChosen, pin, followEngine, choose, note };
}

function createSetters(
  setOverride: (override: SessionModelOverride | null) => void,
  activity: ChatRunActivity,
  isChosen: boolean,
) {
  /** A stored route that comes late doesn't undo a choice. */
  const reading = createLatest();
  /** A tab that only looks writes nothing, until the user chooses a model in it. */
  const edited = { current: isChosen };
  let begunWith = activity.choices;
  /** All routes that the chat has had, the present one last. */
  const had: SessionModelOverride[] = [];
  const take = (route: SessionModelOverride | null) => {
    reading.forget();
    setOverride(route);
  };
  return {
    reading,
    edited,
    /** On another engine a new chat has what was chosen for it there. */
    beginAnew: () => {
      if (begunWith === activity.choices) return;
      begunWith = activity.choices;
      const { route = null } = begunWith;
      edited.current = route !== null;
      had.length = 0;
      take(route);
    },
    /** The user's own choice; none makes the chat follow its profile again. */
    choose: (route: SessionModelOverride | null) => {
      edited.current = true;
      activity.choices.route = route;
      take(route);
      raise('chat-choice-made');
    },
    pin: ({ provider, model, baseUrl, apiMode }: CheckedRoute) =>
      take({ provider, model, baseUrl, ...(apiMode !== undefined && { apiMode }) }),
    /** The chat runs on this route now, be it its own or its profile's. */
    note: (route: SessionModelOverride) => {
      if (JSON.stringify(route) !== JSON.stringify(had.at(-1))) had.push(route);
    },
    /** The engine runs another model than the one asked for: shows that one, at the address where the chat had it. */
    followEngine: (live: { provider: string; model: string }) => {
      const before = had.slice(0, -1).findLast((route) => isSameModel(route, live));
      if (isNamedRoute(live)) take(before ?? { ...live, baseUrl: '' });
    },
  };
}

/** The engine may call a provider of the user's own by its whole name. */
const isSameModel = (route: SessionModelOverride, live: { provider: string; model: string }): boolean =>
  route.model === live.model && [live.provider, live.provider.replace(/^custom:.*/, 'custom')].includes(route.provider);
