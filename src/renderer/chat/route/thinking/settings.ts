import { useEffect, useMemo } from 'react';
import { canonicalizeReasoningEffort } from '../../../../shared/chat/reasoning-effort.ts';
import { createLatest } from '../../../latest.ts';
import { createStore, useStore } from '../../../store.ts';
import { onWindowEvent } from '../../../window-events.ts';

/** One value of a profile's `config.yaml`, and how the toolbar shows it. */
interface Setting<Value> {
  key: string;
  read(stored: string | null): Value;
  write(value: Value): string;
}

/** Shows a choice at once, and what is really stored when it can't be saved. A late read never undoes a choice. */
function createSetting<Value>({ key, read, write }: Setting<Value>, profile: string) {
  const { get, set, subscribe } = createStore(read(null));
  const choices = createLatest();

  async function showStored(otherwise = get()): Promise<void> {
    const isCurrent = choices.join();
    const value = await window.ostrelAPI.getConfig(key, profile).then(read, () => otherwise);
    if (isCurrent()) set(value);
  }

  async function choose(value: Value): Promise<void> {
    const [before, isNewest] = [get(), choices.begin()];
    set(value);
    try {
      await window.ostrelAPI.setConfig(key, write(value), profile);
      if (!isNewest()) return;
      choices.forget(); // What was read meanwhile may be of before.
      set(value);
    } catch (error) {
      if (isNewest()) await showStored(before);
      throw error;
    }
  }

  return { get, subscribe, showStored, choose };
}

/** Read anew whenever its tab or the window comes into view: another chat, or an editor, may have changed it. */
function useSetting<Value>(setting: Setting<Value>, profile: string, active: boolean) {
  const source = useMemo(() => createSetting(setting, profile), [setting, profile]);
  useEffect(() => {
    if (!active) return;
    void source.showStored();
    return onWindowEvent('focus', () => void source.showStored());
  }, [source, active]);
  return [useStore(source), source.choose] as const;
}

const EFFORT = { key: 'agent.reasoning_effort', read: canonicalizeReasoningEffort, write: String };
const FAST: Setting<boolean> = {
  key: 'agent.service_tier',
  read: (tier) => tier === 'fast' || tier === 'priority',
  write: (fast) => (fast ? 'fast' : 'normal'),
};

export function useReasoningEffort(profile: string, active = true) {
  const [reasoningEffort, setReasoningEffort] = useSetting(EFFORT, profile, active);
  return { reasoningEffort, setReasoningEffort };
}

export function useFastMode(profile: string, active = true) {
  const [fastMode, set] = useSetting(FAST, profile, active);
  return { fastMode, set, toggle: () => set(!fastMode) };
}
