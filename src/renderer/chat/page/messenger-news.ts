import { useRef } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { usePolling } from '../../use-polling.ts';

const LOOK_EVERY_MS = 5000;

interface MessengerConversation {
  sessionId: string | null;
  profile: string | undefined;
  mode: ConnectionMode | undefined;
  catchUp(hasNews: true): Promise<boolean>;
}

/**
 * Follows a messenger's conversation while it is `inSight`: nobody tells this window what the gateway takes part in. An
 * engine elsewhere gives a conversation only whole, and so is first asked how many messages it has.
 */
export function useMessengerNews({ sessionId, profile, mode, catchUp }: MessengerConversation, inSight: boolean): void {
  const read = useRef<string>(undefined);
  async function look(): Promise<void> {
    if (mode === 'local' || !sessionId) return void (await catchUp(true));
    const [found] = await window.ostrelAPI.followSessions([sessionId], profile);
    const present = JSON.stringify([found?.session.id, found?.session.messageCount]);
    if (present === read.current) return;
    if (await catchUp(true)) read.current = present;
  }
  usePolling(look, LOOK_EVERY_MS, inSight);
}
