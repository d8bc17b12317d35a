export type { OstrelApi } from './api.ts';
export type { Call, FromPage, Handler, Handlers } from './channel.ts';
export type { Events, SendEvent } from './channels/events.ts';
export { type RequestChannel, requestChannels } from './channels/index.ts';
export { methodName } from './method-names.ts';
