import { setTimeout as wait } from 'node:timers/promises';
import { erasingEnded } from './deletion/index.ts';
import { flushSessionCaches } from './sessions/index.ts';
import { waitingWritesEnded } from './when-free.ts';

/** Enough to erase a conversation from a store of many years. What takes longer goes on at the next start. */
const QUIT_PATIENCE_MS = 20_000;

/** Before quitting: lets writes that wait, and the erasing of deleted conversations, come to their end. */
export async function settleHistory(): Promise<void> {
  const settled = Promise.all([flushSessionCaches(), waitingWritesEnded(), erasingEnded()]);
  await Promise.race([settled, wait(QUIT_PATIENCE_MS, undefined, { ref: false })]);
}
