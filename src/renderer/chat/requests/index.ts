export { interjectionPrompt, interruptWithImage } from './interjection.ts';
export { createRequestQueue, type QueueView, type RequestQueue } from './queue.ts';
export { queuedText, sendingOf } from './request.ts';
export { createSubmissions, type SendOptions } from './submissions.ts';
