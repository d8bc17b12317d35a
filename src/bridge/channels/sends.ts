import type { Port } from '../../platform/types.ts';
import type { OpenTab } from '../../shared/chat/open-tab.ts';
import type { OutputCallRequest } from '../../shared/voice/live.ts';

/** What the page says without waiting for an answer. */
export interface Sends {
  'show-media-menu': [source: string, name: string, labels: { open: string; saveAs: string }];
  /** The tabs with something typed that wasn't sent. */
  'note-drafts': [drafts: readonly OpenTab[]];
  'live-guard:end': [token: string];
}

export type Send = <C extends keyof Sends>(channel: C, ...values: Sends[C]) => void;

/** Two-way lines, each with what the page opens it with. */
interface Lines {
  'web-preview': [scale: number];
  'realtime-voice:output-call': [call: OutputCallRequest];
}

export type OpenLine = <C extends keyof Lines>(channel: C, ...values: Lines[C]) => Port;
