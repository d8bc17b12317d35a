import { useEffect, useRef } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { usePolling } from '../../use-polling.ts';

/** A messenger's contact may be answered at any moment. An engine seldom begins by itself. */
const LOOK_EVERY_MS = { messenger: 5000, engine: 60_000 };

interface Conversation {
  sessionId: string | null;
  profile: string | undefined;
  mode: ConnectionMode | undefined;
  /** The engine tells this window what it does. */
  isHeard: boolean;
  catchUp(hasNews: true): Promise<boolean>;
}

/**
 * Follows a conversation of which nobody tells this window: a messenger's, in which the gateway takes part, or one with
 * an engine elsewhere, whose line was lost after the last answer. That engine gives a conversation only whole, and so is
 * first asked how many messages it has.
 */
export function useUnheardNews(
  { sessionId, profile, mode, isHeard, catchUp }: Conversation,
  from: keyof typeof LOOK_EVERY_MS | undefined,
): void {
  const read = useRef<string>(undefined);
  const isAsOpened = useRef(true);
  useEffect(() => {
    if (isHeard) isAsOpened.current = false;
  }, [isHeard]);
  async function look(): Promise<void> {
    if (mode === 'local' || !sessionId) return void (await catchUp(true));
    const [found] = await window.ostrelAPI.followSessions([sessionId], profile);
    const present = JSON.stringify([found?.session.id, found?.session.messageCount]);
    if (present === read.current) return;
    const wasJustRead = from === 'engine' && isAsOpened.current && read.current === undefined;
    if (wasJustRead || (await catchUp(true))) read.current = present;
  }
  usePolling(look, LOOK_EVERY_MS[from ?? 'engine'], from !== undefined);
}
