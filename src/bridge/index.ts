export type { OstrelApi } from './api.ts';
export type { FromPage, Handlers, Place, Served } from './channel.ts';
export type { Events, SendEvent } from './channels/events.ts';
export { type RequestChannel, requestChannels } from './channels/index.ts';
export type { VoiceApi, VoiceDevApi } from './voice.ts';
