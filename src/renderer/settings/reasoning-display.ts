/*
 * Keeps the way thoughts are displayed in storage and tells the components that use it, through a
 * window event, when it changes.
 */
import { useSyncExternalStore } from 'react';
import { readItem, writeItem } from '../storage.ts';
import { onWindowEvent, raise } from '../window-events.ts';

const STORAGE_KEY = 'quorvel.reasoningDisplay';

export const REASONING_DISPLAY_MODES = ['expanded', 'collapsed', 'hidden'] as const;
type ReasoningDisplayMode = (typeof REASONING_DISPLAY_MODES)[number];

/** What counts where nothing can be stored. */
let fallback: ReasoningDisplayMode = 'collapsed';

/** How this device shows a model's thoughts, for all profiles. */
function readReasoningDisplay(): ReasoningDisplayMode {
  const stored = readItem(STORAGE_KEY);
  // A missing or unknown stored value gives way to `fallback`.
  return REASONING_DISPLAY_MODES.find((mode) => mode === stored) ?? fallback;
}

export function setReasoningDisplay(mode: ReasoningDisplayMode): void {
  // Comes before the event, as listeners read the mode again at once and may find nothing stored.
  fallback = mode;
  writeItem(STORAGE_KEY, mode);
  raise('quorvel:reasoning-display');
}

const subscribe = (listener: () => void) => onWindowEvent('quorvel:reasoning-display', listener);

export const useReasoningDisplay = (): ReasoningDisplayMode => useSyncExternalStore(subscribe, readReasoningDisplay);
