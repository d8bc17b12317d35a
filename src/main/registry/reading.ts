/*
 * Reads the registry for the page and the installer, and keeps the index, the models and the file
 * list in memory for a while. The index and the models report a failure as empty lists with an
 * `error`, whereas `listFolderFiles` rejects when it has no list at all. Details are fetched anew
 * on each call.
 */
import type { RegistryCatalog, RegistryItem, RegistryItemDetail, RegistryKind } from '../../shared/engine/registry.ts';
import type { ModelRegistry } from '../../shared/models/model-registry.ts';
import { listOf } from '../../shared/record.ts';
import { buildSpec, catalogOf } from './describe.ts';
import type { RegistrySource } from './source.ts';

const CACHE_TTL_MS = 300_000;
const TREE_CACHE_TTL_MS = 3_600_000;

/** A failure is never kept, and leaves the older answer in place. */
function keptFor<Value>(lifetimeMs: number, read: () => Promise<Value>) {
  // Set only once an answer has arrived, so calls that overlap before that each read for
  // themselves.
  let kept: { at: number; value: Value } | undefined;
  return async (force = false): Promise<Value> => {
    if (force || !kept || performance.now() - kept.at >= lifetimeMs)
      kept = { value: await read(), at: performance.now() };
    return kept.value;
  };
}

export function createRegistryReading(source: RegistrySource) {
  const index = keptFor(CACHE_TTL_MS, async () =>
    catalogOf((await source.document('index.json')).entries, source.homepageOf),
  );
  const models = keptFor(CACHE_TTL_MS, async () => {
    const { schemaVersion, generated, providerCount, modelCount, providers } = await source.document('models.json');
    return {
      schemaVersion,
      generated,
      providerCount,
      modelCount,
      providers: listOf(providers),
    } as ModelRegistry;
  });
  // `listFolderFiles` forces a new reading each time, so this hour only limits how old a list may
  // be when that reading fails.
  const allFiles = keptFor(TREE_CACHE_TTL_MS, source.allFiles);

  async function fetchRegistryDetail(kind: RegistryKind, item: RegistryItem): Promise<RegistryItemDetail> {
    const { path, description = '' } = item;
    if (!path) return { description };
    const document = (name: string) => source.tryFetchText(`${path}/${name}`);
    if (kind === 'skills') {
      // `||` matters here: a missing file comes back as an empty string, not as undefined.
      const markdown = (await document('SKILL.md')) || (await document('README.md'));
      return markdown ? { markdown } : { description };
    }
    const [manifest, markdown] = await Promise.all([
      source.fetchManifest(path),
      document(kind === 'agents' ? 'AGENT.md' : 'README.md'),
    ]);
    return { ...buildSpec(kind, item, manifest), ...(markdown && { markdown }) };
  }

  return {
    fetchRegistry: (force?: boolean): Promise<RegistryCatalog> =>
      index(force).catch(({ message }: Error) => ({
        skills: [],
        mcps: [],
        agents: [],
        workflows: [],
        error: message || 'Failed to load registry',
      })),
    fetchModelRegistry: (force?: boolean): Promise<ModelRegistry> =>
      models(force).catch(({ message }: Error) => ({ providers: [], error: message || 'Failed to load models' })),
    fetchRegistryDetail,
    /** The item is of the newest index: an older list would lack it, or half of its files, and only serves where there is no other. */
    async listFolderFiles(folder: string): Promise<string[]> {
      const files = await allFiles(true).catch(() => allFiles());
      // The slash keeps `skills/short-mail-2/SKILL.md` out of the folder `skills/short-mail`.
      return files.filter((path) => path.startsWith(`${folder}/`));
    },
  };
}

export type RegistryReading = ReturnType<typeof createRegistryReading>;
