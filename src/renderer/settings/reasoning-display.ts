import { useSyncExternalStore } from 'react';
import { readItem, writeItem } from '../storage.ts';

const STORAGE_KEY = 'quorvel.reasoningDisplay';
const CHANGE_EVENT = 'quorvel:reasoning-display';

export const REASONING_DISPLAY_MODES = ['expanded', 'collapsed', 'hidden'] as const;
export type ReasoningDisplayMode = (typeof REASONING_DISPLAY_MODES)[number];

/** What counts where nothing can be stored. */
let fallback: ReasoningDisplayMode = 'collapsed';

/** How this device shows a model's thoughts, for all profiles. */
export function readReasoningDisplay(): ReasoningDisplayMode {
  const stored = readItem(STORAGE_KEY);
  return REASONING_DISPLAY_MODES.find((mode) => mode === stored) ?? fallback;
}

export function setReasoningDisplay(mode: ReasoningDisplayMode): void {
  fallback = mode;
  writeItem(STORAGE_KEY, mode);
  window.dispatchEvent(new Event(CHANGE_EVENT));
}

function subscribe(listener: () => void): () => void {
  window.addEventListener(CHANGE_EVENT, listener);
  return () => window.removeEventListener(CHANGE_EVENT, listener);
}

export const useReasoningDisplay = (): ReasoningDisplayMode => useSyncExternalStore(subscribe, readReasoningDisplay);
