/*
 * Decides whether a package that lies in the cache may be used as it is, and writes nothing. The
 * receipt beside the package must name the wanted binding, and the files it lists must match those
 * under `python`. The answer is a verified folder or a free place to fetch to; a folder that
 * disagrees ends in an error with counts for the log.
 */
import { readFile } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { whenFree } from '../../../platform/files/index.ts';
import { fieldsOf, isRecord } from '../../../shared/record.ts';
import { directory, type FileTree, sameTree, tree } from '../../archives/index.ts';
import { digest } from '../../shared-files/index.ts';
import { exists } from '../disk.ts';
import { sameJson } from '../same-json.ts';
import { check } from '../wire/fields.ts';
import { MAX_EXPANSION } from '../wire/protocol.ts';

/** What a cached package was fetched as. Another version, archive or box gets a folder of its own. */
export interface McpPackageBinding {
  boxSerialNumber: string;
  name: string;
  version: string;
  sha256: string;
  bytes: number;
}

/** A cache that disagrees with its receipt. `counts` tells how, without a path or a value. */
export class CacheMismatch extends Error {
  readonly counts: object;

  constructor(binding: McpPackageBinding, counts: object) {
    super('cache-mismatch');
    // The digest lets log lines about one package be matched without naming the box or the
    // package.
    this.counts = { targetId: bindingDigest(binding), ...counts };
  }
}

/**
 * Depends on the order of the fields, so a binding has to be built in the same order each time to
 * find its folder again.
 */
export const bindingDigest = (binding: McpPackageBinding) => digest(JSON.stringify(binding));

/** Where the package lies, or is to be fetched to. What was published here is never repaired, replaced or deleted. */
export async function findInCache(
  folder: string,
  binding: McpPackageBinding,
  onVerifying: () => void,
): Promise<{ folder: string; isCached: boolean }> {
  // Where the first folder has gained bytecode, the first run answers the second place as free to
  // fetch to, and the next run finds the clean copy there.
  for (const place of [folder, `${folder}-source-only`]) {
    if (!exists(place)) return { folder: place, isCached: false };
    onVerifying();
    const listed = await readReceipt(place, binding);
    // Only `python` is listed, so the receipt beside it doesn't count as an added file. The limit
    // is the one used for unpacking.
    const actual = await tree(join(place, 'python'), MAX_EXPANSION * binding.bytes);
    if (sameTree(listed, actual)) return { folder: place, isCached: true };
    const { added, missing, changed } = differences(listed, actual);
    // Compiled files would be run in place of the verified sources, so a clean copy is made beside them.
    const gainedBytecode =
      added.length > 0 && missing + changed === 0 && added.every((path) => isBytecodeOf(listed, path));
    // Tolerated in the first folder only: bytecode in the clean copy is a mismatch like any other.
    if (place === folder && gainedBytecode) continue;
    const [receiptCount, actualCount] = [listed, actual].map((files) => Object.keys(files).length);
    const counts = { receiptCount, actualCount, added: added.length, missing, changed };
    throw new CacheMismatch(binding, {
      part: 'files',
      filesCompared: true,
      ...counts,
      orderOnly: added.length + missing + changed === 0,
    });
  }
  // Not reached in practice: only the first place can lead to another turn, and the second returns
  // or throws.
  throw new Error('cache-mismatch');
}

async function readReceipt(folder: string, binding: McpPackageBinding): Promise<FileTree> {
  await directory(folder);
  const receipt = JSON.parse(await whenFree(() => readFile(join(folder, 'receipt.json'), 'utf8')));
  // Checked before the files, so a receipt of another package is reported by its fields.
  if (!sameJson(receipt.binding, binding)) throw new CacheMismatch(binding, bindingCounts(receipt.binding, binding));
  check(isRecord(receipt.files), 'receipt-invalid');
  return receipt.files;
}

function bindingCounts(stored: unknown, binding: McpPackageBinding): object {
  const found = fieldsOf(stored);
  // Tells only yes or no for each field: stored "10" against 10 is present, of another type and
  // not equal.
  const compared = Object.entries(binding).map(([field, value]) => {
    const about = {
      present: field in found,
      typeMatches: typeof found[field] === typeof value,
      equal: found[field] === value,
    };
    return [field, about] as const;
  });
  const extraKeys = Object.keys(found).filter((field) => !(field in binding)).length;
  const orderOnly = extraKeys === 0 && compared.every(([, { equal }]) => equal);
  return { part: 'binding', fields: Object.fromEntries(compared), extraKeys, filesCompared: false, orderOnly };
}

function differences(listed: FileTree, actual: FileTree) {
  // Own keys only, so a file called `constructor` isn't found on the prototype. Listed a and b
  // against actual a and c gives c added, one missing, none changed.
  const kept = Object.keys(listed).filter((path) => Object.hasOwn(actual, path));
  return {
    added: Object.keys(actual).filter((path) => !Object.hasOwn(listed, path)),
    missing: Object.keys(listed).length - kept.length,
    changed: kept.filter((path) => listed[path] !== actual[path]).length,
  };
}

function isBytecodeOf(listed: FileTree, path: string): boolean {
  // `pkg/__pycache__/mod.cpython-311.opt-1.pyc` counts only if the receipt lists `pkg/mod.py`.
  // Without a match `module` is undefined and the answer is no.
  const [, above = '', module] = /^(.*\/)?__pycache__\/([^/]+)\.cpython-311(?:\.opt-[12])?\.pyc$/.exec(path) ?? [];
  return module !== undefined && Object.hasOwn(listed, posix.join(above, `${module}.py`));
}
