import { removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import { isRecord } from '../../shared/record.ts';
import { isMissing, replaceFile } from './files.ts';
import { normalizeAccountId } from './identity.ts';
import { parseOrgIdentity } from './owner-file.ts';

/** Inside the per-user data folder: the data root that the next launch should open. */
export const POINTER_FILE = 'quorvel-active-root.json';

interface AccountPointer {
  v: 1;
  root: string;
  kind: 'account';
  accountId: string;
  /** The installation's binding to this account is still to be completed. */
  pendingBind?: boolean;
  legacyRoot?: string;
}

interface GuestPointer {
  v: 1;
  root: string;
  kind: 'guest';
  legacyRoot?: string;
}

interface OrgPointer {
  v: 2;
  kind: 'org';
  root: string;
  accountId: string;
  orgId: string;
  pendingBind?: boolean;
  legacyRoot?: string;
}

export type RootPointerRecord = AccountPointer | GuestPointer | OrgPointer;

export class RootMetadataUnavailable extends Error {
  override readonly name = 'RootMetadataUnavailable';

  constructor() {
    super('root-metadata-unavailable');
  }
}

/** Null for a missing or invalid pointer; throws `RootMetadataUnavailable` when there is one that can't be read. */
export function readPointer(file: string): RootPointerRecord | null {
  let text: string;
  try {
    text = textWhenFree(file);
  } catch (error) {
    if (isMissing(error)) return null;
    throw new RootMetadataUnavailable();
  }
  try {
    return parsePointer(JSON.parse(text));
  } catch {
    // Only the parser throws here: text that isn't JSON points nowhere.
    return null;
  }
}

function parsePointer(value: unknown): RootPointerRecord | null {
  if (!isRecord(value) || typeof value.root !== 'string' || !value.root.trim()) return null;
  const { root } = value;
  const legacy = typeof value.legacyRoot === 'string' && value.legacyRoot ? { legacyRoot: value.legacyRoot } : {};
  const pending = value.pendingBind === true ? { pendingBind: true } : {};
  const org = parseOrgIdentity(value);
  if (org) return { v: 2, kind: 'org', root, ...org, ...pending, ...legacy };
  if (value.v !== 1) return null;
  if (value.kind === 'guest') return { v: 1, root, kind: 'guest', ...legacy };
  const accountId = normalizeAccountId(value.accountId);
  if (value.kind !== 'account' || !accountId) return null;
  return { v: 1, root, kind: 'account', accountId, ...pending, ...legacy };
}

export function writePointer(file: string, pointer: RootPointerRecord): void {
  replaceFile(file, pointerText(pointer));
}

/** The bytes that any writer of the pointer file must write. */
export const pointerText = (pointer: RootPointerRecord) => JSON.stringify(pointer, null, 2);

export function clearPointer(file: string): void {
  removeWhenFree(file);
}
