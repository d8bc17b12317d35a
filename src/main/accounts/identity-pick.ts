/** After a sign-in, a personal root holds a one-time ticket until its user has chosen as whom to work. */
import { randomUUID } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { readWhenFree } from '../../platform/files/index.ts';
import { readOwner } from '../roots/index.ts';
import { prepareFileReplacement, removeIfUnchanged, type StagedFileChange } from '../shared-files/index.ts';

const UNAVAILABLE = 'identity-choice-unavailable';
const MAX_BYTES = 1024;

const markerIn = (root: string) => join(root, '.quorvel-identity-pick.json');

function isPersonalRoot(root: string, accountId: string): boolean {
  const owner = readOwner(root);
  return typeof owner === 'object' && owner?.kind === 'account' && owner.accountId === accountId;
}

function markerBytes(root: string): Buffer | null {
  try {
    const found = lstatSync(markerIn(root), { throwIfNoEntry: false });
    if (!found) return null;
    if (found.isFile() && found.size <= MAX_BYTES) return readWhenFree(markerIn(root));
  } catch {
    // One answer for everything that isn't a small, readable file.
  }
  throw new Error(UNAVAILABLE);
}

function ticketFrom(bytes: Buffer | null, accountId: string): string | null {
  if (!bytes) return null;
  try {
    const { v, accountId: whose, ticket } = JSON.parse(bytes.toString());
    const isTicket = typeof ticket === 'string' && /^[0-9a-f-]{36}$/.test(ticket);
    if (v === 1 && whose === accountId && isTicket) return ticket;
  } catch {
    // As for any other content that isn't a ticket of this account.
  }
  throw new Error(UNAVAILABLE);
}

/** A new ticket, for the caller to publish; nothing where the root isn't the account's personal one. */
export function stageIdentityPick(root: string, accountId: string): StagedFileChange | undefined {
  if (!isPersonalRoot(root, accountId)) return undefined;
  markerBytes(root); // throws for a link, which the replacement would follow
  return prepareFileReplacement(markerIn(root), Buffer.from(JSON.stringify({ v: 1, accountId, ticket: randomUUID() })));
}

/** Throws "identity-choice-unavailable" for a damaged marker. */
export function readIdentityPick(root: string, accountId: string): string | null {
  return isPersonalRoot(root, accountId) ? ticketFrom(markerBytes(root), accountId) : null;
}

/** Uses the ticket up; a newer one that was written meanwhile stays. */
export function completeIdentityPick(root: string, accountId: string, ticket: string): boolean {
  if (!isPersonalRoot(root, accountId)) return false;
  const bytes = markerBytes(root);
  return bytes !== null && ticketFrom(bytes, accountId) === ticket && removeIfUnchanged(markerIn(root), bytes);
}
