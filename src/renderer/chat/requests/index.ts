export { createRequestQueue, type PauseReason, type QueueView, type RequestQueue } from './queue.ts';
export { type OwnedRequest, queuedText } from './request.ts';
export type { RedirectOutcome } from './steering.ts';
export { createSubmissions, type SendOptions } from './submissions.ts';
