import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { textWhenFree } from '../../platform/files/index.ts';
import { HOME_OVERRIDE_FILE } from './engine-home.ts';
import { createFileOnce, isMissing, type Presence, presence, replaceFile } from './files.ts';
import { POINTER_FILE } from './pointer-file.ts';
import type { RootLease } from './root-context.ts';

export interface InstallationMachine {
  platform: NodeJS.Platform;
  home: string;
  userData: string;
  localAppData?: string;
  /** The numeric user id, where the platform has one. */
  uid?: number;
  env?: NodeJS.ProcessEnv;
}

/** True: this launch belongs to a new installation, claimed for this root. Null: nobody can tell. Only true enables anything. */
type InstallationClaim = boolean | null;

/** Whether this launch is the first of a new installation: the installer's receipt, and our claim beside it, say so. */
export function createInstallationOrigin() {
  let proof: OriginProof | null = null;
  let selection: { digest: string; claim: InstallationClaim; lease: RootLease } | null = null;

  /** Looks at the disk before the launch makes folders of its own, which would read as old data. */
  function captureInstallationOrigin(machine: InstallationMachine): void {
    selection = null;
    const files = originFiles(machine);
    proof = files && { ...files, oldData: surveyOldData(machine) };
  }

  /** Claims the receipt for this data root; asked once, by the start-up of an offline build. */
  function consumeInstallationOrigin(root: string, lease: RootLease): InstallationClaim {
    const digest = rootDigest(root);
    selection = { digest, claim: proof && claimReceipt(proof, digest, lease), lease };
    return selection.claim;
  }

  function getInstallationOrigin(root: string): InstallationClaim {
    return selection?.digest === rootDigest(root) && selection.lease() ? selection.claim : null;
  }

  /** Ends the installation's time as a new one, also for later launches. False when that couldn't be recorded. */
  function markInstallationDefaultApplied(root: string): boolean {
    if (!proof || selection?.digest !== rootDigest(root) || !selection.lease()) return false;
    const isMarked = markClaim(proof, selection.digest);
    selection.claim = isMarked ? false : null;
    return isMarked;
  }

  return {
    captureInstallationOrigin,
    consumeInstallationOrigin,
    getInstallationOrigin,
    markInstallationDefaultApplied,
  };
}

function originFiles({ platform, home, localAppData, uid }: InstallationMachine) {
  if (platform === 'win32' && localAppData) {
    const folder = join(localAppData, 'QuorvelInstall');
    return { receipt: join(folder, RECEIPT), claim: join(folder, CLAIM) };
  }
  // The superuser's home says nothing about the person who installed.
  if (platform !== 'linux' || !uid) return null;
  return { receipt: join('/var/lib/quorvel', RECEIPT), claim: join(home, '.local/state/quorvel', CLAIM) };
}

const RECEIPT = 'first-install.json';
const CLAIM = 'first-install-claim.json';

function surveyOldData({ platform, home, userData, localAppData, env = process.env }: InstallationMachine): Presence {
  // An engine home given from outside may hold anything.
  if (env.OSTREL_HOME?.trim() || env.QUORVEL_BOOT_OSTREL_HOME?.trim()) return true;
  const places = [
    join(home, '.quorvel'),
    join(home, '.quorvel-accounts'),
    join(userData, POINTER_FILE),
    join(userData, HOME_OVERRIDE_FILE),
    ...(platform === 'win32' && localAppData
      ? [join(localAppData, 'quorvel'), join(localAppData, 'quorvel-accounts')]
      : []),
  ];
  const found = places.map(presence);
  if (found.includes(true)) return true;
  return found.includes(null) ? null : false;
}

const rootDigest = (root: string) => createHash('sha256').update(resolve(root)).digest('hex');

interface OriginProof {
  receipt: string;
  claim: string;
  oldData: Presence;
}

function claimReceipt(proof: OriginProof, digest: string, lease: RootLease): InstallationClaim {
  try {
    if (!lease()) return null;
    const receipt = readJson(proof.receipt);
    if (receipt === undefined) return false;
    const event = completedInstallation(receipt);
    if (!event || typeof receipt.newInstallation !== 'boolean') return null;
    if (!receipt.newInstallation) return false;

    const held = readJson(proof.claim);
    if (held !== undefined) return lease() ? claimStands(held, event, digest) : null;
    if (proof.oldData !== false) return proof.oldData ? false : null;

    mkdirSync(dirname(proof.claim), { recursive: true, mode: 0o700 });
    if (!lease()) return null;
    createFileOnce(proof.claim, JSON.stringify({ v: 1, event, root: digest }));
    // Another process may have been quicker: what stands in the file counts.
    const written = readJson(proof.claim);
    return lease() ? claimStands(written, event, digest) : null;
  } catch {
    // A file that can't be read or written leaves the question open.
    return null;
  }
}

function markClaim(proof: OriginProof, digest: string): boolean {
  try {
    const claim = readJson(proof.claim);
    if (claim?.v !== 1 || claim.root !== digest || claim.event !== readJson(proof.receipt)?.event) return false;
    replaceFile(proof.claim, JSON.stringify({ ...claim, defaultApplied: true }));
    return true;
  } catch {
    return false; // The profile has a model by now, and that is never replaced.
  }
}

// biome-ignore lint/suspicious/noExplicitAny: each field is checked where it is used.
type Json = any;

/** Undefined when there is no such file. */
function readJson(file: string): Json {
  try {
    return JSON.parse(textWhenFree(file).replace(/^\uFEFF/, ''));
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

function completedInstallation(receipt: Json): string | null {
  const sound = receipt.v === 1 && receipt.completed === true && receipt.bindingVersion === 1;
  return sound && typeof receipt.event === 'string' && /^[A-Za-z0-9-]{1,80}$/.test(receipt.event)
    ? receipt.event
    : null;
}

function claimStands(claim: Json, event: string, digest: string): InstallationClaim {
  const sound = claim?.v === 1 && typeof claim.event === 'string' && typeof claim.root === 'string';
  if (!sound || !['undefined', 'boolean'].includes(typeof claim.defaultApplied)) return null;
  return claim.event === event && claim.root === digest && claim.defaultApplied !== true;
}
