import { pause } from '../../pause.ts';
import { raise } from '../../window-events.ts';
import type { Tab } from './tab.ts';

const ASK_AGAIN_MS = 2000;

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
