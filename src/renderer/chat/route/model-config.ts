import type { Events } from '../../../bridge/index.ts';
import type { ModelRuntimeTransactionOutcome } from '../../../shared/models/model-change.ts';
import type { CatalogRefreshStatus } from '../../../shared/models/model-discovery.ts';
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { createLatest } from '../../latest.ts';
import { invalidateCatalogRefresh, refreshScopedModelCatalog } from '../../providers/index.ts';
import { createStore, withChanges } from '../../store.ts';
import { all, type Off, onWindowEvent } from '../../window-events.ts';

export type CatalogStatus = 'idle' | 'loading' | 'error';

interface State {
  config: ModelConfig & { boxReadOnly?: boolean };
  /** The default has been read, or could not be. */
  settled: boolean;
  /** The profile's own default, also while the chat keeps an older one. Absent until it changes, or the picker asks. */
  profileDefault?: ModelConfig;
  rows: readonly ListedModel[];
  /** The rows are all that there are. */
  listed: boolean;
  /** What couldn't be read, as from a host that is away. */
  missing: readonly Reader[];
  catalogStatus: CatalogStatus;
}

/** Answers whether it could. */
type Reader = () => Promise<boolean>;

const UNREAD: State = {
  config: { provider: 'auto', model: '', baseUrl: '' },
  settled: false,
  rows: [],
  listed: false,
  missing: [],
  catalogStatus: 'idle',
};

const statusAfter = (status: CatalogRefreshStatus) => (['fresh', 'unavailable'].includes(status) ? 'idle' : 'error');

/**
 * A profile's default route and saved models as one chat sees them. A new default from elsewhere reaches only chats
 * that nobody has used yet: `canAdoptDefault` says whether this is one. A failed read changes nothing.
 */
export function createModelConfig(profile: string | undefined, canAdoptDefault: () => boolean) {
  const { get, update, subscribe } = createStore(UNREAD);
  const set = (changes: Partial<State>) => update((state) => withChanges(state, changes));
  // Only the answer to the latest question counts.
  const latest = {
    route: createLatest(),
    library: createLatest(),
    profileDefault: createLatest(),
    missing: createLatest(),
  };
  let flight: Promise<void> | undefined;

  async function readRoute(isWanted = () => true): Promise<boolean> {
    const isNewest = latest.route.begin();
    const config = await window.ostrelAPI.getModelConfig(profile).catch(() => undefined);
    if (isNewest()) set({ settled: true, ...(config && isWanted() && { config }) });
    return config !== undefined;
  }

  async function readDefault(): Promise<void> {
    const isNewest = latest.profileDefault.begin();
    const profileDefault = await window.ostrelAPI.getModelConfig(profile).catch(() => undefined);
    if (isNewest()) set({ profileDefault });
  }

  async function readLibrary(): Promise<boolean> {
    const isNewest = latest.library.begin();
    const rows = await window.ostrelAPI.listModels(profile).catch(() => undefined);
    if (rows && isNewest()) set({ rows, listed: true });
    return rows !== undefined;
  }

  async function readAll(readers: readonly Reader[]): Promise<void> {
    const isNewest = latest.missing.begin();
    const read = await Promise.all(readers.map((reader) => reader()));
    if (isNewest()) set({ missing: readers.filter((_, index) => !read[index]) });
  }

  const reload = () => readAll([readRoute, readLibrary]);
  const readMissing = () => readAll(get().missing);

  function refreshCatalog(): Promise<void> {
    if (flight) return flight;
    set({ catalogStatus: 'loading' });
    const mine: Promise<void> = refreshScopedModelCatalog(profile).then(async ({ status }) => {
      if (flight === mine) await readLibrary();
      if (flight !== mine) return;
      flight = undefined;
      set({ catalogStatus: statusAfter(status) });
    });
    flight = mine;
    return mine;
  }

  /** Whatever the outcome, the chat then shows the route that is really saved. */
  async function setProfileDefault(route: SessionModelOverride): Promise<ModelRuntimeTransactionOutcome> {
    const { provider, model, baseUrl, apiMode } = route;
    const isNewest = latest.route.begin();
    let config: ModelConfig | null = null;
    try {
      const outcome = await window.ostrelAPI.setModelConfigDetailed(provider, model, baseUrl, profile, apiMode);
      config = outcome.authoritativeConfig;
      return outcome;
    } finally {
      if (isNewest()) config ? set({ config, settled: true }) : await reload();
    }
  }

  function libraryChanged(change: Events['model-library-changed'][0]): void {
    void readLibrary();
    const named = [change?.defaultProfile, change?.initialDefaultProfile];
    if (named.includes(profile ?? 'default')) void readDefault();
    const isEligible = () => concerns(change, profile ?? 'default', get().config) && canAdoptDefault();
    // Asked again with the answer: the user may have begun to type meanwhile.
    if (isEligible()) void readRoute(isEligible);
    // A box's model moves and goes with the box, also in a chat that has begun with it.
    else if (!change && get().config.boxReadOnly) void readRoute();
  }

  /** The chat takes the default that was read last, whatever it had. */
  function followDefault(): void {
    const { profileDefault } = get();
    if (!profileDefault) return;
    latest.route.forget();
    set({ config: profileDefault, settled: true });
  }

  function forget(): void {
    for (const reading of Object.values(latest)) reading.forget();
    flight = undefined;
    const { rows, listed, missing, profileDefault, catalogStatus } = UNREAD;
    set({ rows, listed, missing, profileDefault, catalogStatus });
  }

  function start(): Off {
    void reload();
    return all(
      forget,
      window.ostrelAPI.onModelLibraryChanged(libraryChanged),
      window.ostrelAPI.onConnectionConfigChanged(() => {
        invalidateCatalogRefresh();
        forget();
        void reload();
      }),
      // `config.yaml` may have been edited by hand meanwhile.
      onWindowEvent('focus', () => {
        if (get().settled && canAdoptDefault()) void readRoute(canAdoptDefault);
      }),
      onWindowEvent('model-catalog-refresh-result', ({ detail }) => {
        if (detail.profile === profile) set({ catalogStatus: statusAfter(detail.status) });
      }),
    );
  }

  return {
    get,
    subscribe,
    start,
    reload,
    readMissing,
    refreshCatalog,
    readDefault,
    followDefault,
    setProfileDefault,
  };
}

/** The first default of a profile counts only where no route is known yet. */
function concerns(
  change: Events['model-library-changed'][0],
  profile: string,
  { provider, model, baseUrl }: ModelConfig,
): boolean {
  if (change?.defaultProfile === profile) return true;
  const isUnset = !model && !baseUrl && ['', 'auto'].includes(provider);
  return change?.initialDefaultProfile === profile && isUnset;
}
