/** What the user has seen of the boxes' notices, kept for each data root. */
import { join } from 'node:path';
import type { PresentationResult } from '../../../shared/boxes/status.ts';
import { isRecord } from '../../../shared/record.ts';
import { fileBytes, publishIfUnchanged } from '../../shared-files/index.ts';
import { check } from '../wire/fields.ts';
import type { Activation } from './activation.ts';

interface Seen {
  version: 1;
  skipIntroduction: boolean;
  notices: { serial: string; id: string; closed: boolean; read?: boolean }[];
}

/**
 * `read` may be missing, as in the entries that "take-notice" writes.
 */
const isEntry = (entry: unknown) =>
  isRecord(entry) &&
  typeof entry.serial === 'string' &&
  typeof entry.id === 'string' &&
  typeof entry.closed === 'boolean' &&
  ['undefined', 'boolean'].includes(typeof entry.read);

/** The file as it is now. Saving fails when somebody has replaced it meanwhile. */
function openSeen(root: string): { seen: Seen; save(): void } {
  const file = join(root, 'intranet-presentation.json');
  const bytes = fileBytes(file);
  // Without a file the user has seen nothing. Broken text throws here, and `updatePresentation`
  // answers that the state is unavailable.
  const seen = bytes ? JSON.parse(bytes.toString('utf8')) : { version: 1, skipIntroduction: false, notices: [] };
  check(
    seen?.version === 1 &&
      typeof seen.skipIntroduction === 'boolean' &&
      Array.isArray(seen.notices) &&
      seen.notices.every(isEntry),
    'presentation-state-invalid',
  );
  return {
    seen,
    // Compares with the bytes read at the opening, so each action opens the file anew and saves at
    // most once.
    save: () => check(publishIfUnchanged(file, bytes, JSON.stringify(seen)), 'presentation-state-write-failed'),
  };
}

export function updatePresentation(
  it: Pick<Activation, 'root' | 'state'>,
  action: string,
  id?: string,
): PresentationResult {
  const { withdrawal } = it.state;
  if (action === 'take-withdrawal') {
    // Lives in memory only and never touches the file. The id must be the newest: a withdrawal
    // that has grown since has another one.
    if (!withdrawal || withdrawal.id !== id || withdrawal.contextId !== it.state.contextId)
      return { ok: false, code: 'withdrawal-unavailable' };
    // Handed out once; a second call with the same id finds nothing.
    it.state.withdrawal = undefined;
    return { ok: true, contextId: withdrawal.contextId, serialNumber: withdrawal.serialNumber, withdrawal };
  }
  try {
    return actOnNotices(it, action, id);
  } catch {
    // A file of another version, or one that can't be written, stays as it is.
    return { ok: false, code: 'presentation-state-unavailable' };
  }
}

function actOnNotices(
  { root, state }: Pick<Activation, 'root' | 'state'>,
  action: string,
  id = '',
): PresentationResult {
  const { snapshot, contextId } = state;
  const { seen, save } = openSeen(root);
  // Without a snapshot there are no ids either, so marking and closing are unavailable and
  // "take-notice" returns no notice.
  const serial = snapshot?.box.serialNumber ?? '';
  const notices = snapshot?.notices ?? [];
  // A box may list an id twice; it counts as one unread notice.
  const ids = [...new Set(notices.map((notice) => notice.id))];
  const entryOf = (wanted: string) => seen.notices.find((entry) => entry.serial === serial && entry.id === wanted);
  // A notice without an entry is unread, and so is one that was taken but neither read nor closed.
  const isUnread = (wanted: string) => !entryOf(wanted)?.read && !entryOf(wanted)?.closed;
  const entry = entryOf(id);
  const unavailable = { ok: false, code: 'notice-unavailable' };
  const unread = () => ({ ok: true, contextId, serialNumber: serial, unreadNoticeIds: ids.filter(isUnread) });
  const done = () => ({ ok: true, skipped: seen.skipIntroduction });

  switch (action) {
    case 'unread':
      return snapshot ? unread() : unavailable;
    case 'mark-read':
      if (!ids.includes(id)) return unavailable;
      // Already read or closed: the answer is the same, and the file isn't written.
      if (!isUnread(id)) return unread();
      if (entry) entry.read = true;
      else seen.notices.push({ serial, id, closed: false, read: true });
      save();
      return unread();
    case 'close-notice':
      if (!ids.includes(id)) return unavailable;
      if (entry) entry.closed = true;
      save();
      return done();
    case 'take-notice': {
      // The first notice without an entry, in the box's order. One call hands out one notice.
      const notice = notices.find((other) => !entryOf(other.id));
      if (!notice) return done();
      seen.notices.push({ serial, id: notice.id, closed: false });
      // Saved before the notice is returned: if writing fails, the page gets an error instead of
      // the notice, and the next call can offer it again.
      save();
      return { ...done(), notice: { ...notice } };
    }
    case 'skip':
      // Holds for the whole data root, whichever box is connected, and needs no snapshot.
      seen.skipIntroduction = true;
      save();
      return done();
    case 'read':
      return done();
    default:
      return { ok: false, code: 'invalid-presentation-action' };
  }
}
