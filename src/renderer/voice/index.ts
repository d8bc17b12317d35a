/**
 * Dictation, hands-free talk and live calls in a chat. Only the two buttons load with the page; the rest at a press.
 *
 * - It ends when its chat is out of sight. What was said until then is still recognised, and comes into the draft.
 */
export type { VoiceHistoryWriter, VoiceRow, WriteVoiceRows } from './host.ts';
export { mergeVoiceRows } from './merge-rows.ts';
export type { VoiceSlots } from './use-voice.tsx';
export { useVoice } from './use-voice.tsx';
