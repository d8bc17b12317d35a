/** Takes back what older versions put into an engine home, where the user never touched it. Nothing is deleted. */
import { constants, copyFileSync, existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { moveWhenFree, readWhenFree, textWhenFree } from '../../../platform/files/index.ts';
import { fieldsOf } from '../../../shared/record.ts';
import { editConfig, readConfigDocument } from '../../engine-files/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { digest } from '../../shared-files/index.ts';
import { matches, plainPath } from './factory-files.ts';

/**
 * What the old factory files looked like: `{version}` under a bundle's name, the digests of its files under a tree's
 * path, one digest under an alias file's path, and `{urls, tokenSha256}` under `MCP_ENTRY`.
 */
type RetirementManifest = Record<string, unknown>;

const ARCHIVE = '.quorvel-retired-v072';
const MCP_ENTRY = 'mcp_servers/zub';
const GATE = { bundle: 'bid-suite', plugin: 'bid-guard', tree: 'plugins/bid-guard' };
const TREES = { 'gov-it-sales': ['skills/gov-it-sales'], [GATE.bundle]: ['skills/bid-writer', GATE.tree] };

const markerOf = (bundle: string) => `.quorvel-bundles/${bundle}.json`;
const inHome = (...path: string[]) => join(enginePaths.OSTREL_HOME, ...path);
const plain = (path: string) => plainPath(enginePaths.OSTREL_HOME, path);

/** `onMutation` hears of every change. Throws for a marker that can't be read. */
export async function retireFactoryDefaults(manifest: RetirementManifest, onMutation: () => void): Promise<void> {
  if (!plain(ARCHIVE)) return;
  for (const [bundle, trees] of Object.entries(TREES)) {
    const alias = `skill-bundles/${bundle}.yaml`;
    if (!(await untouched(manifest, bundle, trees, alias))) continue;
    // The marker last: while it is there, the next start takes up what this one left.
    for (const path of [...trees, alias, markerOf(bundle)]) if (!(await archive(path, onMutation))) break;
  }
  if (retireFromConfig(manifest, await gateRetired(manifest))) onMutation();
}

function isFactoryMarker(manifest: RetirementManifest, bundle: string, path: string): boolean {
  const { version } = fieldsOf(manifest[bundle]);
  if (version === undefined || !plain(path) || !existsSync(inHome(path))) return false;
  const marker = fieldsOf(JSON.parse(textWhenFree(inHome(path))));
  return marker.source === 'factory' && marker.name === bundle && marker.version === version;
}

async function untouched(manifest: RetirementManifest, bundle: string, trees: string[], alias: string) {
  if (!isFactoryMarker(manifest, bundle, markerOf(bundle)) || ![...trees, alias].every(plain)) return false;
  for (const tree of trees)
    if (existsSync(inHome(tree)) && !(await matches(inHome(tree), manifest[tree]))) return false;
  return !existsSync(inHome(alias)) || digest(readWhenFree(inHome(alias))) === manifest[alias];
}

/** False when the path can't go there; nothing in the archive is ever overwritten. */
async function archive(path: string, onMutation: () => void): Promise<boolean> {
  if (!plain(path) || !plain(`${ARCHIVE}/${path}`)) return false;
  if (!existsSync(inHome(path))) return true;
  if (existsSync(inHome(ARCHIVE, path))) return false;
  mkdirSync(dirname(inHome(ARCHIVE, path)), { recursive: true });
  await moveWhenFree(inHome(path), inHome(ARCHIVE, path));
  onMutation();
  return true;
}

/** The plugin is gone because we archived it, now or at an earlier start; or it was gone before its bundle. */
async function gateRetired(manifest: RetirementManifest): Promise<boolean> {
  if (existsSync(inHome(GATE.tree)) || !isFactoryMarker(manifest, GATE.bundle, `${ARCHIVE}/${markerOf(GATE.bundle)}`))
    return false;
  const archived = inHome(ARCHIVE, GATE.tree);
  return !existsSync(archived) || matches(archived, manifest[GATE.tree]);
}

function retireFromConfig(manifest: RetirementManifest, gateGone: boolean): boolean {
  function due({ mcp_servers, plugins }: Readonly<Record<string, unknown>>) {
    const { enabled } = fieldsOf(plugins);
    const gated = gateGone && Array.isArray(enabled) && enabled.includes(GATE.plugin);
    return {
      mcp: isFactoryMcpEntry(fieldsOf(mcp_servers).zub, manifest),
      enabled: gated ? enabled.filter((name) => name !== GATE.plugin) : undefined,
    };
  }
  if (!plain('config.yaml') || !Object.values(due(readConfigDocument('default'))).some(Boolean)) return false;

  mkdirSync(inHome(ARCHIVE), { recursive: true });
  if (!existsSync(inHome(ARCHIVE, 'config.yaml')))
    copyFileSync(inHome('config.yaml'), inHome(ARCHIVE, 'config.yaml'), constants.COPYFILE_EXCL);
  return editConfig('default', (config) => {
    const { mcp, enabled } = due({ mcp_servers: config.get('mcp_servers'), plugins: config.get('plugins') });
    if (mcp) config.remove('mcp_servers.zub');
    if (enabled) config.set('plugins.enabled', enabled);
  });
}

/** The old token is known by its digest only, so that no build carries it. */
function isFactoryMcpEntry(entry: unknown, manifest: RetirementManifest): boolean {
  const { urls, tokenSha256 } = fieldsOf(manifest[MCP_ENTRY]);
  const { url, headers } = fieldsOf(entry);
  const token = /^Bearer ([0-9a-f]{48})$/.exec(String(fieldsOf(headers).Authorization))?.[1];
  if (!token || digest(token) !== tokenSha256 || !Array.isArray(urls) || !urls.includes(url)) return false;
  return isDeepStrictEqual(entry, { url, headers: { Authorization: `Bearer ${token}` } });
}
