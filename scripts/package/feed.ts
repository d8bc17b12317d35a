/*
 * Turns a finished package into an update feed: version and target come from the file's name, size
 * and digest from its bytes. The signed result is checked against the public key before it is
 * written, so a wrong key leaves no new feed behind. The feed is named after its target, so a
 * later package for the same target replaces it.
 */
import { createHash } from 'node:crypto';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isSignedRelease, STABLE_ARM64_PACKAGE, signRelease, updateTarget } from '../../src/main/updater/feed.ts';

/** Packages are named EDITION_VERSION_MACHINE. */
function namedBy(file: string): { version: string; target: string } {
  // `quorvel-online_1.2.3_arm64.deb` gives 1.2.3, arm64 and .deb; a name that doesn't match gives
  // nothing, and the next line throws.
  const [, version, machine, kind] = /_([^_]+)_([^_]+?)(\.deb|-setup\.exe)$/.exec(basename(file)) ?? [];
  if (!version || !machine) throw new Error(`${file} is no package of Quorvel.`);
  return { version, target: kind === '.deb' ? machine : updateTarget('win32', machine) };
}

/** Writes the signed feed beside the package. Refuses a key that the installed applications wouldn't believe. */
export function writeUpdateFeed(file: string, notes: string, privateKey: string, publicKey: string): void {
  const content = readFileSync(file);
  const { version, target } = namedBy(file);
  const sha256 = createHash('sha256').update(content).digest('hex');
  const release = { version, notes, file: basename(file), size: content.length, sha256 };
  const feed = signRelease(release, target, privateKey);
  if (!isSignedRelease(feed, target, publicKey)) throw new Error("This key doesn't belong to `updateKey`.");
  writeFileSync(join(dirname(file), `${target}.json`), `${JSON.stringify(feed, null, 2)}\n`);
  if (target === 'arm64') cpSync(file, join(dirname(file), STABLE_ARM64_PACKAGE));
}
