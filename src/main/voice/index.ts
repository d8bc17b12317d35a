/**
 * Speech recognition on this machine, speech output by the engine, and the main process's side of live calls.
 *
 * - A live call's sound runs in the page. Its key, its usage record and its one end path are in `live/`.
 */
export { createBenchHandlers } from './bench/handlers.ts';
export { bootstrapQwen } from './local/components.ts';
export { cancelLocalSpeechPreparation, prepareLocalSpeech } from './local/index.ts';
export { createVoice } from './voice.ts';
