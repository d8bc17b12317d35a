import { join } from 'node:path';
import { textWhenFree } from '../../../platform/files/index.ts';
import { isRecord } from '../../../shared/record.ts';
import { listProfileNames } from '../../engine-files/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { replaceFile } from '../../roots/index.ts';
import { type CatalogContext, catalogApplies, catalogContext } from './context.ts';
import { type Catalog, type CatalogModel, parseCatalog } from './document.ts';

interface CatalogSnapshot extends Catalog {
  scope: string;
  /** The service that was asked. */
  source: string;
  ts: number;
}

const cacheFile = () => join(enginePaths.OSTREL_HOME, 'model-catalog.json');

/** Serves the readers, also when the file can't be written. */
const held = new Map<string, CatalogSnapshot>();
const keyOf = (scope: string) => `${cacheFile()} ${scope}`;

/** The file has the newest snapshot at its top, and those of all scopes below `snapshots`. */
function storedSnapshots(): Record<string, unknown> {
  try {
    const { snapshots, ...newest } = JSON.parse(textWhenFree(cacheFile()));
    const isSound = typeof newest.scope === 'string' && parseCatalog(newest);
    return { ...(isRecord(snapshots) && snapshots), ...(isSound && { [newest.scope]: newest }) };
  } catch {
    return {}; // missing or damaged: the next catalog replaces it
  }
}

function readCatalogSnapshot({ identityUrl, scope }: CatalogContext): CatalogSnapshot | undefined {
  if (held.has(keyOf(scope))) return held.get(keyOf(scope));
  const stored = storedSnapshots()[scope];
  if (!isRecord(stored) || stored.scope !== scope || stored.source !== identityUrl) return undefined;
  const catalog = parseCatalog(stored);
  return catalog && { ...catalog, scope, source: identityUrl, ts: Number(stored.ts) };
}

/** The last good catalog of the context. Never waits for the network. */
export const readModelCatalog = (context: CatalogContext): CatalogModel[] | undefined =>
  readCatalogSnapshot(context)?.models;

export function storeCatalog({ identityUrl, scope }: CatalogContext, { version, models }: Catalog, ts = Date.now()) {
  const snapshot = { version, models, scope, source: identityUrl, ts };
  held.set(keyOf(scope), snapshot);
  try {
    replaceFile(cacheFile(), JSON.stringify({ ...snapshot, snapshots: { ...storedSnapshots(), [scope]: snapshot } }));
  } catch {
    // The next start fetches it again.
  }
}

/** A login has learnt its account: what each profile has cached under its token is that account's. Never rejects. */
export async function migrateLocalCatalogSessionScope(previous: string, next: string): Promise<void> {
  if (!catalogApplies()) return;
  for (const profile of await listProfileNames().catch(() => ['default'])) {
    try {
      const [from, to] = [catalogContext(profile, previous), catalogContext(profile, next)];
      const snapshot = from && readCatalogSnapshot(from);
      if (snapshot && to && !readCatalogSnapshot(to)) storeCatalog(to, snapshot, snapshot.ts);
    } catch {
      // That profile goes without until its next refresh.
    }
  }
}
