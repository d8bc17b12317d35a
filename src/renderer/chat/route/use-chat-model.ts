import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { isRouteGivenUp } from '../../../shared/models/given-up-route.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import { chatRoute, mayBeOnRelay, movedBoxRoute } from './chat-route.ts';
import { type ChoosingChat, createModelChoice } from './model-choice.ts';
import type { SwitchBarrier } from './switch-barrier.ts';
import { useContextWindow } from './use-context-window.ts';
import { useModelConfig } from './use-model-config.ts';
import { useSessionRoute } from './use-session-route.ts';

interface ChatModelInput {
  profile: string;
  initialSessionId: string | null;
  sessionId: string | null;
  activity: ChatRunActivity;
  barrier: SwitchBarrier;
  /** No rows, no draft, nothing on its way. */
  isUntouched(): boolean;
  /** A turn of the chat is under way. */
  answering: boolean;
  /** How many rows a model has brought; undefined while there are no rows at all. */
  answers(): number | undefined;
}

export type ChatModel = ReturnType<typeof useChatModel>;

/** Which model a chat runs on, which it could, and how the user changes that. Its functions never change identity. */
export function useChatModel(input: ChatModelInput) {
  const { profile, initialSessionId, sessionId, activity, barrier, answering } = input;
  const { t } = useI18n();
  const session = useSessionRoute(profile, initialSessionId, sessionId, activity);
  const now = useRef<ChoosingChat & { mayAdopt(): boolean; takeDefault(): void }>(undefined);
  const canAdoptDefault = useCallback(() => now.current?.mayAdopt() ?? false, []);
  const models = useModelConfig(profile, canAdoptDefault);
  const { config, settled, profileDefault, rows, listed, setProfileDefault, followDefault, ...library } = models;
  const { displayName, ...route } = chatRoute(session.override, config, t);

  // Somebody else may stand at a box's old address.
  const { override, choose } = session;
  useEffect(() => {
    const moved = movedBoxRoute(override, rows);
    if (moved) choose(moved);
  }, [override, rows, choose]);

  // Words that were typed before there was a model weren't meant for a certain one, and what came as an answer was the
  // engine's word that there is none.
  const answersWithoutModel = useRef<number>(undefined);
  const hasNoOwnRoute = session.loaded && session.override === null;
  useLayoutEffect(() => {
    if (session.loaded) session.note(route);
    if (settled && !route.model) answersWithoutModel.current = input.answers() ?? 0;
    now.current = {
      profile,
      barrier,
      route,
      setProfileDefault,
      choose: session.choose,
      followsDefault: hasNoOwnRoute && (sessionId !== null || activity.dispatching > 0),
      keyless: rows.some((row) => row.keyless && row.provider === route.provider),
      isClosing: () => activity.closing,
      mayAdopt: () => hasNoOwnRoute && sessionId === null && !barrier.get() && input.isUntouched(),
      takeDefault() {
        const answers = input.answers();
        const before = answersWithoutModel.current;
        const isBound = answers === undefined ? before === undefined : answers > (before ?? 0);
        if (!profileDefault?.model || initialSessionId !== null || isBound || session.isChosen() || barrier.get())
          return;
        followDefault();
        // The engine's session would go on with its own.
        if (sessionId !== null) session.pin(chatRoute(null, profileDefault, t));
      },
    };
  });
  // Whoever sets a default because a chat has no answer yet means that chat, too.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another default is a reason, and so is a turn's end.
  useEffect(() => {
    if (!answering) now.current?.takeDefault();
  }, [profileDefault, answering]);
  const [choice] = useState(() => createModelChoice(() => now.current as ChoosingChat));

  const routeKnown = session.loaded && (settled || session.override !== null);
  return {
    ...library,
    listed,
    ...choice,
    session,
    route,
    /** Before, the route is only that of a chat that knows nothing. */
    routeKnown,
    mayBeOnRelay: routeKnown && mayBeOnRelay(route),
    /** The user has changed or deleted the model that this chat keeps. */
    givenUp: listed && settled && isRouteGivenUp(route, [...rows, profileDefault ?? config]),
    displayName,
    profileDefault: profileDefault && chatRoute(null, profileDefault, t),
    /** There are models to choose from: the user's own, a box's, or those of the maker's catalog. */
    hasReadyModels: rows.some(
      (row) => row.boxReadOnly || row.managedCatalogCurrent || !(row.managedEndpoint || row.managedSourceUnverified),
    ),
    switching: useStore(barrier),
    context: useContextWindow(profile, route, library.modelGroups),
  };
}
