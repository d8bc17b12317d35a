import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { readWhenFree, textWhenFree } from '../../platform/files/index.ts';
import { isRecord, textOf } from '../../shared/record.ts';
import { createFileOnce, isMissing } from './files.ts';
import { isStrictAccountId, normalizeAccountId, normalizeOrgId, orgDirName } from './identity.ts';

export const OWNER_FILE = '.quorvel-root-owner.json';
const CLAIM_SOURCES = ['session', 'install-binding', 'first-login', 'created'] as const;
export type ClaimSource = (typeof CLAIM_SOURCES)[number];

interface AccountOwner {
  v: 1;
  kind: 'account';
  accountId: string;
  claimedAt: string;
  claimedBy: ClaimSource;
}

interface GuestOwner {
  v: 1;
  kind: 'guest';
  claimedAt: string;
}

interface OrgOwner {
  v: 2;
  kind: 'org';
  accountId: string;
  orgId: string;
  claimedAt: string;
}

export type RootOwnerRecord = AccountOwner | GuestOwner | OrgOwner;

/** Null: no owner file. "unknown": it couldn't be read, so whose root it is can't be decided. */
export type RootOwner = RootOwnerRecord | null | 'corrupt' | 'unknown';

export type RootClaimant = { kind: 'guest' } | { kind: 'account'; accountId: string; claimedBy: ClaimSource };

export class RootOwnerError extends Error {
  override readonly name = 'RootOwnerError';
  readonly root: string;
  readonly reason: 'owner-mismatch' | 'owner-corrupt';

  constructor(root: string, reason: RootOwnerError['reason']) {
    super(`${reason}: ${root}`);
    this.root = root;
    this.reason = reason;
  }
}

export function readOwner(root: string): RootOwner {
  const file = join(root, OWNER_FILE);
  let text: string;
  try {
    text = textWhenFree(file);
  } catch (error) {
    return isMissing(error) ? null : 'unknown';
  }
  try {
    return parseOwner(JSON.parse(text)) ?? 'corrupt';
  } catch {
    // Only the parser throws here.
    return 'corrupt';
  }
}

export function ownerAccountId(owner: RootOwner): string | null {
  return typeof owner === 'object' && owner !== null && owner.kind !== 'guest' ? owner.accountId : null;
}

/** Changes whenever the owner does; two readings of one owner are different objects. */
export const ownerKey = (owner: RootOwner) =>
  owner === null || typeof owner === 'string' ? String(owner) : JSON.stringify(Object.values(owner));

export const ownerText = (owner: RootOwnerRecord) => JSON.stringify(owner, null, 2);

/** Before an owner file is written anew: what it held stays beside it. */
export function keepDamagedOwnerFile(root: string): void {
  const bytes = readWhenFree(join(root, OWNER_FILE));
  const mark = createHash('sha256').update(bytes).digest('hex').slice(0, 12);
  createFileOnce(join(root, `${OWNER_FILE}.damaged-${mark}`), bytes);
}

/** The content of a root's record file, whatever it holds. */
type Stored = Record<string, unknown>;

/** The ids of an organisation record, or null when it isn't a valid one. The active-root pointer has the same core. */
export function parseOrgIdentity(stored: Stored): { accountId: string; orgId: string } | null {
  const orgId = normalizeOrgId(stored.orgId);
  if (stored.v !== 2 || stored.kind !== 'org' || !isStrictAccountId(stored.accountId) || !orgId) return null;
  return { accountId: stored.accountId, orgId };
}

function parseOwner(value: unknown): RootOwnerRecord | null {
  if (!isRecord(value)) return null;
  const org = parseOrgIdentity(value);
  if (org) return { v: 2, kind: 'org', ...org, claimedAt: textOf(value.claimedAt) };
  if (value.v !== 1) return null;
  const claimedAt = String(value.claimedAt ?? '');
  if (value.kind === 'guest') return { v: 1, kind: 'guest', claimedAt };
  const accountId = normalizeAccountId(value.accountId);
  if (value.kind !== 'account' || !accountId) return null;
  const claimedBy = CLAIM_SOURCES.find((source) => source === value.claimedBy) ?? 'session';
  return { v: 1, kind: 'account', accountId, claimedAt, claimedBy };
}

export interface OwnerWriting {
  now?: () => string;
  /** Gets the exact bytes, so that a failed transaction can take back its own file and no other. */
  onCreated?: (bytes: Uint8Array) => void;
}

/** Gives the root to the claimant unless it has an owner; the answer is the owner on disk, whoever that is. */
export function writeOwnerIfAbsent(root: string, claimant: RootClaimant, writing: OwnerWriting = {}): RootOwnerRecord {
  const claimedAt = (writing.now ?? isoNow)();
  const record: RootOwnerRecord =
    claimant.kind === 'guest'
      ? { v: 1, kind: 'guest', claimedAt }
      : { v: 1, kind: 'account', accountId: claimant.accountId, claimedAt, claimedBy: claimant.claimedBy };
  if (create(root, record, writing)) return record;
  const owner = readOwner(root);
  if (owner === null || typeof owner === 'string') throw new RootOwnerError(root, 'owner-corrupt');
  return owner;
}

/** As `writeOwnerIfAbsent`, but a root of anybody else is refused. */
export function writeOrgOwnerIfAbsent(
  root: string,
  accountId: string,
  orgId: string,
  writing: OwnerWriting = {},
): OrgOwner {
  orgDirName(accountId, orgId);
  const record: OrgOwner = { v: 2, kind: 'org', accountId, orgId, claimedAt: (writing.now ?? isoNow)() };
  if (create(root, record, writing)) return record;
  const owner = parseOwner(JSON.parse(textWhenFree(join(root, OWNER_FILE))));
  if (owner?.kind !== 'org' || owner.accountId !== accountId || owner.orgId !== orgId) {
    throw new RootOwnerError(root, 'owner-mismatch');
  }
  return owner;
}

function create(root: string, record: RootOwnerRecord, { onCreated }: OwnerWriting): boolean {
  const bytes = Buffer.from(ownerText(record));
  const created = createFileOnce(join(root, OWNER_FILE), bytes);
  if (created) onCreated?.(bytes);
  return created;
}

const isoNow = () => new Date().toISOString();
