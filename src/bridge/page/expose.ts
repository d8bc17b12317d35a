import type { Page } from '../../platform/page/types.ts';
import { createOstrelApi } from './ostrel-api.ts';
import { createVoiceApi, createVoiceDevApi } from './voice-api.ts';

/** Puts the bridge objects where the page finds them. They are fixed for the life of the page. */
export function exposeBridge(page: Page, world: object): void {
  const objects: Record<string, object> = {
    ostrelAPI: createOstrelApi(page),
    quorvelRealtimeVoice: createVoiceApi(page),
    shellInfo: {
      process: { platform: page.platform, versions: { browser: navigator.userAgent } },
      outlivesWindow: page.args['quorvel-outlives-window'] === true,
    },
  };
  if (page.args['quorvel-realtime-voice-dev']) objects.quorvelRealtimeVoiceDev = createVoiceDevApi(page);
  for (const [name, value] of Object.entries(objects)) {
    Object.defineProperty(world, name, { value: Object.freeze(value), enumerable: true });
  }
}
