import type { WebView } from '../platform/types.ts';
import type { ViewEvent } from '../shared/web-view.ts';
import type { Call } from './channel.ts';
import type { Subscriptions } from './channels/events.ts';
import type { RequestChannel, requestChannels } from './channels/index.ts';
import type { Sends } from './channels/sends.ts';
import type { MethodName } from './method-names.ts';

type Method<C> = C extends Call<infer Args, infer Result> ? (...args: Args) => Promise<Result> : never;

type VoiceChannel = Extract<RequestChannel, `realtime-voice${string}` | `live-guard:${string}`>;

type Methods = {
  [Channel in Exclude<RequestChannel, VoiceChannel> as MethodName<Channel>]: Method<(typeof requestChannels)[Channel]>;
};

/** What a channel is asked with. */
export type ValuesOf<Channel extends RequestChannel> = Parameters<Method<(typeof requestChannels)[Channel]>>;

/** Methods that don't pass their arguments on as they came. */
export interface Reshaped extends Pick<Methods, 'setModelConfig' | 'watchDirectory'> {
  getReasoningOverride(model: string, profile?: string): ReturnType<Methods['getReasoningOverride']>;
  exportSession(
    sessionId: string,
    outputDir: string,
    format?: string,
    profile?: string,
  ): ReturnType<Methods['exportSession']>;
  abortChat(runId: string): ReturnType<Methods['abortChat']>;
  stopChatForTabClose(runId: string, turnId: string): ReturnType<Methods['abortChat']>;
  redirectChat(runId: string, text: string): ReturnType<Methods['redirectChat']>;
  respondClarify(requestId: string, answer: string): ReturnType<Methods['respondClarify']>;
  inspectAttachmentFile(file: File): Promise<{ path: string; kind: 'file' | 'directory' | 'unavailable' } | null>;
}

/** `window.ostrelAPI`: all that the interface can ask of the main process. */
export type OstrelApi = Omit<Methods, keyof Reshaped> &
  Reshaped &
  Subscriptions & {
    /** Tag of the data root that this window belongs to; "legacy" when it has none. */
    readonly dataRootTag: string;
    /** Whether replies can be read aloud on this machine. */
    readonly supportsSpeechOutput: boolean;
    /** The path of a dropped or picked file, '' for one without. A promise: the browser tells it only after a while. */
    getPathForFile(file: File): Promise<string>;
    /** A web page for a preview panel; it lives until it is closed. */
    openWebPreview(scale: number, onEvent: (event: ViewEvent) => void): WebView;
    showMediaMenu(...message: Sends['show-media-menu']): void;
    noteDrafts(...message: Sends['note-drafts']): void;
  };
