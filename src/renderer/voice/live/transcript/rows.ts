import type { BubbleMessage } from '../../../conversation/index.ts';

export type SpokenRows = readonly BubbleMessage[];

export const voiceRow = (id: string, role: BubbleMessage['role'], timestamp: number): BubbleMessage => ({
  id,
  role,
  content: '',
  timestamp,
  spoken: true,
  sealed: true,
  localOnly: true,
});

/** The list from before while it holds the same rows, so that who compares lists can skip their work. */
export const unlessSame = (next: SpokenRows, before: SpokenRows): SpokenRows =>
  next.length === before.length && next.every((row, index) => row === before[index]) ? before : next;

/** The beginning of a list, up to the first that isn't ready. */
export function leading<Slot>(slots: readonly Slot[], isReady: (slot: Slot) => boolean): readonly Slot[] {
  const end = slots.findIndex((slot) => !isReady(slot));
  return end === -1 ? slots : slots.slice(0, end);
}
