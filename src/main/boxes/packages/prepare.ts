/*
 * Brings a box's package into the cache and tries the Python that is to run it. The outer function
 * sets a time limit and turns errors into results; the inner one checks the request, waits for its
 * turn at the cache folder, looks there, downloads into a scratch folder if need be, tries the
 * imports and publishes last. Both share one preparation object, whose `stage` is set along the
 * way and decides, after a failure, what the log and the result say. The map of running
 * preparations is shared by all calls.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';
import { moveWhenFree } from '../../../platform/files/index.ts';
import { directory, extractZip, tree } from '../../archives/index.ts';
import { flushFolders, flushTree, removeScratch } from '../disk.ts';
import { type Artifact, knowsBoxes } from '../distribution.ts';
import type { PreparedMcpPackage } from '../planner/types.ts';
import { downloadArchive } from '../wire/download.ts';
import { check, isCount, isDeviceId, isSha256 } from '../wire/fields.ts';
import { downloadLimitMs, withTimeLimit } from '../wire/http.ts';
import type { BoxMcpPackage } from '../wire/mcp-servers.ts';
import { addressOfOrigin, boxOrigin, MAX_ARCHIVE_BYTES, MAX_EXPANSION } from '../wire/protocol.ts';
import { bindingDigest, CacheMismatch, findInCache, type McpPackageBinding } from './cache.ts';

interface McpPackageRequest {
  artifact: Artifact;
  identityRoot: string;
  /** The box's origin. */
  boxAddress: string;
  deviceId: string;
  boxSerialNumber: string;
  name: string;
  package: BoxMcpPackage;
  pythonPath: string;
  /**
   * Modules that the engine's Python must be able to import by itself.
   */
  requires: string[];
  onProgress?: (stage: 'verifying' | 'downloading' | 'checking-runtime') => void;
  signal?: AbortSignal;
  /**
   * Asked again between the steps, because the request can become outdated during each wait.
   */
  current: () => boolean;
}

type McpPackageResult =
  | { status: 'ready'; prepared: PreparedMcpPackage }
  | { status: 'failed'; code: 'mcp-package-invalid' | 'mcp-runtime-missing' }
  | { status: 'disabled' | 'cancelled' };

/**
 * One call's own copy of the request; its signal also fires when the time limit is reached.
 */
interface Preparation extends McpPackageRequest {
  signal: AbortSignal;
  stage: 'input' | 'storage' | 'cache' | 'download' | 'integrity' | 'extract' | 'receipt' | 'runtime' | 'publish';
}

/**
 * The only error messages that reach the log as they are. Others are logged as "operation-failed",
 * which keeps paths and addresses in them out of it.
 */
const CATEGORIES = [
  'input-invalid',
  'url-invalid',
  'cache-mismatch',
  'response-invalid',
  'size-exceeded',
  'integrity-mismatch',
];
/**
 * Dotted ASCII names: `yaml.reader` passes, while `a..b` and `-m` don't.
 */
const MODULE_NAME = /^[A-Za-z_]\w*(\.[A-Za-z_]\w*)*$/;
/**
 * The names arrive as an argument and are never pasted into the program. The first import that
 * fails ends Python with an error, which rejects the call.
 */
const IMPORT_EACH = 'import importlib, json, sys; [importlib.import_module(name) for name in json.loads(sys.argv[1])]';

/** The cache folders that are being prepared. Whoever wants the same one waits, and finds it there. */
const running = new Map<string, Promise<void>>();
let operations = 0;

/** Makes sure that exactly the published package lies in the cache, and that the engine's Python can run it. Never throws. */
export async function prepareMcpPackage(request: McpPackageRequest): Promise<McpPackageResult> {
  if (!knowsBoxes(request.artifact)) return { status: 'disabled' };
  if (request.signal?.aborted || !request.current()) return { status: 'cancelled' };
  const operationId = ++operations;
  const limitMs = downloadLimitMs(request.package.bytes);

  // The limit covers the whole preparation, including the wait for another one of the same
  // package.
  return withTimeLimit(request.signal, limitMs, async (signal): Promise<McpPackageResult> => {
    const current = () => !signal.aborted && request.current();
    // Copied because the caller could change its objects during the waits: what was checked is
    // what is fetched and returned.
    const copies = { package: { ...request.package }, requires: [...request.requires] };
    const preparation: Preparation = { ...request, ...copies, signal, current, stage: 'input' };
    try {
      const { boxSerialNumber, name, pythonPath } = preparation;
      const packageDir = join(await prepare(preparation), 'python');
      const verified = { ...copies.package, verified: true };
      return {
        status: 'ready',
        prepared: { boxSerialNumber, name, package: verified, pythonPath, packageDir, imported: copies.requires },
      };
    } catch (error) {
      const { stage } = preparation;
      // A package that took too long has failed alone.
      const cancelled = request.signal?.aborted === true || !request.current();
      const category = CATEGORIES.find((it) => it === (error as Error).message) ?? 'operation-failed';
      const cache = error instanceof CacheMismatch ? error.counts : undefined;
      console.warn('[intranet-mcp-package]', JSON.stringify({ operationId, stage, category, cancelled, cache }));
      if (cancelled) return { status: 'cancelled' };
      // Running out of time during the imports counts as a missing runtime too.
      return { status: 'failed', code: stage === 'runtime' ? 'mcp-runtime-missing' : 'mcp-package-invalid' };
    }
  });
}

/** Answers the package's folder in the cache. */
async function prepare(preparation: Preparation): Promise<string> {
  const { identityRoot: root, boxSerialNumber, name } = preparation;
  const { version, sha256, bytes } = preparation.package;
  // Comes before the first touch of the disk, so a bad request leaves nothing behind.
  const source = checkedSource(preparation);
  preparation.stage = 'storage';
  const cache = join(root, 'managed-mcp');
  await directory(root);
  await mkdir(cache, { recursive: true, mode: 0o700 });
  // Looked at after the mkdir as well, since a recursive mkdir is content with what was already
  // there.
  await directory(cache);
  // Lower case, or AB12 and ab12 would give one archive two folders. The order of the fields is
  // part of the digest.
  const binding = { boxSerialNumber, name, version, sha256: sha256.toLowerCase(), bytes };
  const first = join(cache, bindingDigest(binding));
  // A loop, because several waiters wake together. Nothing is awaited between the last look and
  // the `set` below, so one takes the turn and the others wait again.
  while (running.has(first)) await running.get(first);
  check(preparation.current(), 'cancelled');

  // Only ever resolved: a preparation that fails doesn't fail its waiters, who then try for
  // themselves.
  const done = Promise.withResolvers<void>();
  running.set(first, done.promise);
  let incoming: string | undefined;
  try {
    preparation.stage = 'cache';
    const { folder, isCached } = await findInCache(first, binding, () => preparation.onProgress?.('verifying'));
    if (!isCached) {
      preparation.stage = 'download';
      // Inside the cache folder, so that publishing can be a rename on the same file system.
      incoming = await mkdtemp(join(cache, '.incoming-'));
      await fetchPackage(preparation, source, binding, incoming);
    }
    // Also for a cached package: the engine's Python may have been replaced since.
    await checkImports(preparation);
    // Reached only after the imports worked. If they fail, a fresh download is removed
    // unpublished.
    if (incoming) {
      preparation.stage = 'publish';
      await moveWhenFree(incoming, folder);
      flushFolders(dirname(folder));
    }
    return folder;
  } finally {
    // After a successful move nothing is left at this path, and removing it does nothing.
    if (incoming) await removeScratch(incoming);
    // Taken out before the waiters are woken, so that their loop finds the turn free.
    running.delete(first);
    done.resolve();
  }
}

/** A box serves its packages itself, at one path: any other address in its list is refused unasked. */
function checkedSource({
  identityRoot,
  pythonPath,
  name,
  boxSerialNumber,
  deviceId,
  requires,
  boxAddress,
  package: published,
}: Preparation) {
  const { version, sha256, bytes, url } = published;
  check(
    isAbsolute(identityRoot) && isAbsolute(pythonPath) && name && boxSerialNumber && isDeviceId(deviceId),
    'input-invalid',
  );
  check(isCount(bytes) && bytes <= MAX_ARCHIVE_BYTES && isSha256(sha256) && version, 'input-invalid');
  check(
    requires.every((module) => MODULE_NAME.test(module)),
    'input-invalid',
  );
  const address = addressOfOrigin(boxAddress);
  // Encoded, so a slash in a name can't add a step to the path: `a/b` becomes `a%2Fb`.
  const path = `/api/v1/mcp-packages/${encodeURIComponent(name)}/${encodeURIComponent(version)}.zip`;
  // The listed address may be relative or absolute but must resolve to exactly this one; a query
  // or another host fails. Only the path built here is requested afterwards.
  check(address && URL.parse(url, boxOrigin(address))?.href === boxOrigin(address) + path, 'url-invalid');
  return { address, path };
}

async function fetchPackage(
  preparation: Preparation,
  source: { address: string; path: string },
  binding: McpPackageBinding,
  incoming: string,
): Promise<void> {
  const { deviceId, signal, current, onProgress } = preparation;
  const { bytes, sha256 } = binding;
  const [file, python] = [join(incoming, 'package.zip'), join(incoming, 'python')];
  onProgress?.('downloading');
  const isGenuine = await downloadArchive({ ...source, deviceId, signal, current, bytes, sha256, file });
  // Set before the check, so that a wrong digest is logged under "integrity" and not as a failed
  // download.
  preparation.stage = 'integrity';
  onProgress?.('verifying');
  check(isGenuine, 'integrity-mismatch');

  preparation.stage = 'extract';
  await mkdir(python, { mode: 0o700 });
  await extractZip(file, python, { maxBytes: MAX_EXPANSION * bytes, signal });
  // Listed from the disk after unpacking. This becomes the receipt that later runs compare the
  // folder with.
  const files = await tree(python, MAX_EXPANSION * bytes);

  // A cache is never repaired, so all of it must be on the disk before its name says that it is whole.
  preparation.stage = 'receipt';
  await flushTree(python, files);
  await writeFile(join(incoming, 'receipt.json'), JSON.stringify({ binding, files }), {
    flag: 'wx',
    mode: 0o600,
    flush: true,
  });
  // The archive isn't kept: the receipt is enough to verify the files later. The flush comes after
  // the removal and covers both changes of the folder.
  await rm(file);
  flushFolders(incoming);
}

/** Isolated, and without the package on its path: no code of the box runs here. */
async function checkImports(preparation: Preparation): Promise<void> {
  const { pythonPath, requires, identityRoot: cwd, signal, current } = preparation;
  // Before the stage changes, so that giving up here isn't taken for a missing runtime.
  check(current(), 'cancelled');
  preparation.stage = 'runtime';
  preparation.onProgress?.('checking-runtime');
  const limits = { cwd, signal, timeout: 30_000, maxBuffer: 65_536, killSignal: 'SIGKILL', windowsHide: true } as const;
  // `-I` ignores the user's Python settings and packages, and `-B` writes no bytecode. With no
  // required modules this still proves that Python starts.
  await promisify(execFile)(pythonPath, ['-I', '-B', '-c', IMPORT_EACH, JSON.stringify(requires)], limits);
  // The request may have become outdated while Python ran, and publishing comes next.
  check(current(), 'cancelled');
}
