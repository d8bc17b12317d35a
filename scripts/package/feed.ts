import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { debianArchitecture, isSignedRelease, STABLE_ARM64_PACKAGE, signRelease } from '../../src/main/updater/feed.ts';

/** Writes the signed feed beside the package. Refuses a key that the installed applications wouldn't believe. */
export function writeUpdateFeed(file: string, notes: string, privateKey: string, publicKey: string): void {
  const content = readFileSync(file);
  const version = execFileSync('dpkg-deb', ['--field', file, 'Version'], { encoding: 'utf8' }).trim();
  const sha256 = createHash('sha256').update(content).digest('hex');
  const architecture = debianArchitecture();
  const feed = signRelease(
    { version, notes, file: basename(file), size: content.length, sha256 },
    architecture,
    privateKey,
  );
  if (!isSignedRelease(feed, architecture, publicKey)) throw new Error("This key doesn't belong to `updateKey`.");
  writeFileSync(join(dirname(file), `${architecture}.json`), `${JSON.stringify(feed, null, 2)}\n`);
  if (architecture === 'arm64') cpSync(file, join(dirname(file), STABLE_ARM64_PACKAGE));
}
