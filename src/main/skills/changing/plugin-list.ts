import { listOf } from '../../../shared/record.ts';
import { editConfig } from '../../engine-files/index.ts';

const ENABLED = 'plugins.enabled';
const DISABLED = 'plugins.disabled';

/** What a change does to the list of enabled plugins in `config.yaml`, so that it can be undone. */
export interface PluginChange {
  before: unknown[];
  added: string[];
  dropped: string[];
}

const without = (list: unknown[], names: unknown[]) => list.filter((name) => !names.includes(name));

/** Nothing when the list is as wanted already. Throws for a `config.yaml` that can't be edited. */
export function planPluginChange(profile: string, enable: string[], disable: string[]): PluginChange | undefined {
  if (enable.length + disable.length === 0) return undefined;
  let before: unknown[] = [];
  editConfig(profile, (config) => {
    before = listOf(config.get(ENABLED));
  });
  const added = enable.filter((name) => !before.includes(name));
  const dropped = disable.filter((name) => before.includes(name));
  return added.length + dropped.length > 0 ? { before, added, dropped } : undefined;
}

export function applyPluginChange(profile: string, { added, dropped }: PluginChange): void {
  editConfig(
    profile,
    (config) => {
      const kept = without(listOf(config.get(ENABLED)), dropped);
      config.set(ENABLED, [...kept, ...without(added, kept)]);
      if (added.length > 0 && !Array.isArray(config.get(DISABLED))) config.set(DISABLED, []);
    },
    { create: true },
  );
}

/** Takes back only these names: whatever else was written to the file since then stays. */
export function undoPluginChange(profile: string, { before, added, dropped }: PluginChange): void {
  editConfig(profile, (config) => {
    const now = listOf(config.get(ENABLED));
    const list = without(now, added);
    const missing = without(dropped, list);
    if (list.length === now.length && missing.length === 0) return;
    for (const name of before.filter((it) => missing.includes(it))) list.splice(before.indexOf(name), 0, name);
    config.set(ENABLED, list);
  });
}
