import { pause } from '../../pause.ts';
import { raise } from '../../window-events.ts';
import type { Tab } from './tab.ts';

const ASK_AGAIN_MS = 2000;
/** So long a computer that has just woken may take to join its network. */
const JOIN_MS = 15_000;

/** Waits for a network where this computer has none. False when it has one, or none comes. */
export async function joinsNetwork(): Promise<boolean> {
  if (navigator.onLine) return false;
  const joined = new Promise<true>((resolve) => {
    window.addEventListener('online', () => resolve(true), { once: true });
  });
  return Promise.race([joined, pause(JOIN_MS).then(() => false)]);
}

/** Waits while an engine on another machine can't be reached, for as long as `isWanted`. True once it answers. */
export async function untilLineIsBack(tab: Tab, isWanted: () => boolean): Promise<boolean> {
  while (isWanted()) {
    const status = await window.ostrelAPI.dashboardStatus(tab.options.profile).catch(() => undefined);
    if (status?.errorCode !== 'unreachable' && status?.errorCode !== 'timeout') {
      raise('engine-line-back');
      return isWanted() && status?.running === true;
    }
    await pause(ASK_AGAIN_MS);
  }
  return false;
}
