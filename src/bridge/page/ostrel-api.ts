import type { Page } from '../../platform/page/types.ts';
import type { ViewEvent } from '../../shared/web-view.ts';
import type { OstrelApi } from '../api.ts';
import { subscriptions } from '../channels/events.ts';
import { type RequestChannel, requestChannels } from '../channels/index.ts';
import type { OpenLine, Send, Sends } from '../channels/sends.ts';
import { methodName } from '../method-names.ts';
import { reshapedMethods, valuesFor } from './reshaped-methods.ts';

const VOICE_CHANNEL = /^(realtime-voice(-dev)?|live-guard):/;

/** The page's view of the main process: one method a request channel, one subscription an event channel. */
export function createOstrelApi(page: Page): OstrelApi {
  const send: Send = page.send;
  const api: Record<string, unknown> = {
    supportsSpeechOutput: page.args['quorvel-speech-output'] !== false,
    dataRootTag: page.args['quorvel-root-tag'] || 'legacy',
    getPathForFile: (file: File) => page.pathOf(file),
    showMediaMenu: (...message: Sends['show-media-menu']) => send('show-media-menu', ...message),
    noteDrafts: (...message: Sends['note-drafts']) => send('note-drafts', ...message),
    openWebPreview(scale: number, onEvent: (event: ViewEvent) => void) {
      const openLine: OpenLine = page.openPort;
      const port = openLine('web-preview', scale);
      port.onMessage = onEvent;
      port.onClose = () => onEvent({ type: 'gone' });
      return { send: port.post, close: port.close };
    },
  };
  for (const channel of Object.keys(requestChannels) as RequestChannel[]) {
    if (VOICE_CHANNEL.test(channel)) continue;
    api[methodName(channel)] = (...values: unknown[]) => page.call(channel, ...valuesFor(channel, values));
  }
  for (const [method, channel] of Object.entries(subscriptions)) {
    api[method] = (callback: (...payload: unknown[]) => void) => page.on(channel, callback);
  }
  return Object.assign(api, reshapedMethods(page)) as unknown as OstrelApi;
}
