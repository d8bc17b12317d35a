import type { CommandCatalog } from '../../../shared/dashboard/protocol.ts';
import { createLatest } from '../../latest.ts';
import { createStore } from '../../store.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import type { DashboardChatTransport } from '../transport/index.ts';
import { type Availability, createSlashCatalog } from './catalog.ts';
import { parseSlashCommand } from './parse.ts';

export type CatalogSource = ReturnType<typeof createCatalogSource>;

/** A chat's commands, with those of its engine once that has been asked. */
export function createCatalogSource(
  activity: ChatRunActivity,
  transport: () => Pick<DashboardChatTransport, 'enabled' | 'getCommandCatalog'>,
) {
  const { get, set, subscribe } = createStore(createSlashCatalog(undefined, 'idle'));
  let engineList: CommandCatalog | undefined;
  const latest = createLatest();

  function take(list: CommandCatalog | undefined, availability: Availability): void {
    engineList = list;
    set(createSlashCatalog(list, availability));
  }

  /** Without `mayStart` only an engine that is connected already is asked. */
  async function load(mayStart: boolean): Promise<void> {
    const { enabled, getCommandCatalog } = transport();
    // A look that starts nothing mustn't take the place of one that does.
    if (activity.closing || (enabled && !mayStart && activity.catalogStarting > 0)) return;
    const isNewest = latest.begin();
    if (!enabled) return take(undefined, 'idle');
    if (mayStart) {
      activity.catalogStarting += 1;
      take(engineList, engineList ? 'ready' : 'loading');
    }
    try {
      const list = await getCommandCatalog(mayStart);
      if (isNewest() && (list || mayStart)) take(list, list ? 'ready' : 'idle');
    } catch {
      // The menu says so, and offers another try.
      if (isNewest()) take(undefined, 'error');
    } finally {
      if (mayStart) activity.catalogStarting -= 1;
    }
  }

  function isCommand(text: string): boolean {
    const command = parseSlashCommand(text);
    return command !== undefined && get().resolve(command.normalizedName) !== undefined;
  }

  return { get, subscribe, load, isCommand };
}
