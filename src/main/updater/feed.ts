/** `updates/TARGET.json`: what the maker offers to one kind of machine, and the proof that it is the maker. */
import { sign, verify } from 'node:crypto';

export interface Release {
  version: string;
  notes: string;
  /** Beside the feed. */
  file: string;
  size: number;
  sha256: string;
}

export type SignedRelease = Release & { signature: string };

/** Beside the feed too: what people on that architecture fetch by hand when a check fails. */
export const STABLE_ARM64_PACKAGE = 'Quorvel-stable-arm64.deb';

/** As Debian names it. */
export const debianArchitecture = (arch: string = process.arch) => (arch === 'x64' ? 'amd64' : arch);

const WINDOWS = 'windows-';

/** The machines that a release is for: `windows-x64`, and for Debian the architecture alone. */
export const updateTarget = (platform: NodeJS.Platform = process.platform, arch: string = process.arch) =>
  platform === 'win32' ? `${WINDOWS}${arch}` : debianArchitecture(arch);

const fileFor = (target: string) => (target.startsWith(WINDOWS) ? /^\w[\w.+~-]*\.exe$/ : /^\w[\w.+~-]*\.deb$/);

/** The target is signed too, so that a mirror can't offer one machine's package to another. */
const signedBytes = ({ version, notes, file, size, sha256 }: Release, target: string) =>
  Buffer.from(JSON.stringify(['quorvel-update-1', target, version, notes, file, size, sha256]));

export function signRelease(release: Release, target: string, privateKey: string): SignedRelease {
  return { ...release, signature: sign(null, signedBytes(release, target), privateKey).toString('base64') };
}

export function isSignedRelease(feed: unknown, target: string, publicKey: string): feed is SignedRelease {
  try {
    const release = feed as SignedRelease;
    const signature = Buffer.from(release.signature, 'base64');
    return fileFor(target).test(release.file) && verify(null, signedBytes(release, target), publicKey, signature);
  } catch {
    return false; // no feed at all, or a build without a key
  }
}
