import { setTimeout as wait } from 'node:timers/promises';
import { enginePlace } from '../engine-state/index.ts';
import { claimSessionForDesktop } from '../history/index.ts';
import { httpClaimSessionForDesktop, sshClaimSessionForDesktop } from '../remote/index.ts';

const CLAIMS = {
  local: claimSessionForDesktop,
  ssh: sshClaimSessionForDesktop,
  http: httpClaimSessionForDesktop,
};

/** The engine names a conversation a moment before it stores it, and with the first of all it makes the store. */
const LOOKS_MS = [0, 50, 150, 300, 500, 1_000, 3_000, 10_000];

/** Gives a conversation that began on this road its place in the sidebar, without waiting for the turn's end. */
export async function claimNewConversation(sessionId: string, profile: string, isWanted: () => boolean): Promise<void> {
  let reason: unknown = 'the engine has not stored it';
  for (const pause of LOOKS_MS) {
    await wait(pause, undefined, { ref: false });
    if (!isWanted()) return;
    try {
      if (await CLAIMS[enginePlace()](sessionId, profile)) return;
    } catch (error) {
      reason = error;
    }
  }
  console.warn('[sessions] a new conversation stays among those of the terminal:', reason);
}
