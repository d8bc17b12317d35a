import type { ChatAttachment } from '../../../shared/chat/attachment.ts';

/** A draft belongs to one run, under one profile, under one engine connection. */
interface DraftOwner {
  runId: string;
  profile: string;
  connectionGeneration: number;
}

/** The handle of one activation of an owner. Only the very object that `open` made works, not a copy. */
export interface DraftTarget extends Readonly<DraftOwner> {
  readonly epoch: number;
}

/** What the composer holds. Frozen and replaced, so that a change shows by identity. */
export interface DraftSnapshot {
  readonly target: DraftTarget;
  readonly sessionId: string | null;
  readonly text: string;
  readonly attachments: readonly ChatAttachment[];
  /** Raised by every change, also by those that only expire what others have prepared. */
  readonly revision: number;
  readonly textRevision: number;
  readonly attachmentRevision: number;
  /** What may be a password or key, as long as the text holds it: sent or stored only when the user says so. */
  readonly withheld: string;
  /** The text as it was brought here from elsewhere, as long as the user hasn't changed it. */
  readonly copied: string;
}

export type DraftContent = Pick<DraftSnapshot, 'text' | 'attachments'>;

export interface DraftPatch {
  text?: string;
  attachments?: readonly ChatAttachment[];
  /** The text stands elsewhere too: the user can get it again. */
  isCopy?: boolean;
  /** It is withheld from the first moment on: whoever hears of the change may store the draft at once. */
  mayBeSecret?: boolean;
}

export type UpdateStatus = 'target-invalid' | 'stale' | 'unchanged' | 'updated';
export type PreparationStatus = 'target-invalid' | 'stale' | 'unchanged' | 'conflict' | 'prepared';

/** Keeps the drafts, and lets only those write who know the draft as it stands. */
export class DraftOwnership {
  readonly drafts = new Map<string, DraftSnapshot>();
  readonly currentKeys = new Map<string, string>();
  epoch = 0;

  key({ runId, profile, connectionGeneration }: DraftOwner): string {
    return JSON.stringify([runId, profile, connectionGeneration]);
  }

  /** Makes the owner's draft the current one of its run, under a new handle unless it is current already. */
  open(owner: DraftOwner): DraftSnapshot {
    const key = this.key(owner);
    const kept = this.drafts.get(key);
    if (kept && this.currentKeys.get(owner.runId) === key) return kept;
    const { runId, profile, connectionGeneration } = owner;
    this.epoch += 1;
    const target = Object.freeze({ runId, profile, connectionGeneration, epoch: this.epoch });
    const snapshot = Object.freeze({ ...(kept ?? EMPTY), target });
    this.drafts.set(key, snapshot);
    this.currentKeys.set(runId, key);
    return snapshot;
  }

  read(target: DraftTarget): DraftSnapshot | undefined {
    const key = this.key(target);
    const snapshot = this.drafts.get(key);
    return snapshot?.target === target && this.currentKeys.get(target.runId) === key ? snapshot : undefined;
  }

  update(target: DraftTarget, expectedRevision: number, patch: DraftPatch): { status: UpdateStatus } {
    const draft = this.read(target);
    if (!draft) return { status: 'target-invalid' };
    if (draft.revision !== expectedRevision) return { status: 'stale' };
    const text = patch.text ?? draft.text;
    const textChanged = text !== draft.text;
    const attachmentsChanged = patch.attachments && !sameAttachments(draft.attachments, patch.attachments);
    if (!textChanged && !attachmentsChanged) return { status: 'unchanged' };
    this.#store(draft, {
      text,
      copied: patch.isCopy ? text : draft.copied,
      withheld: patch.mayBeSecret ? text.trim() : draft.withheld,
      attachments: attachmentsChanged ? frozenCopies(patch.attachments ?? []) : draft.attachments,
      revision: draft.revision + 1,
      textRevision: draft.textRevision + (textChanged ? 1 : 0),
      attachmentRevision: draft.attachmentRevision + (attachmentsChanged ? 1 : 0),
    });
    return { status: 'updated' };
  }

  /**
   * Changes the draft of a connection or profile that was left, where it stands when that comes back. False when it is the
   * current one, or gone.
   */
  updateLeft(target: DraftTarget, change: (draft: DraftSnapshot) => DraftContent): boolean {
    const key = this.key(target);
    const draft = this.drafts.get(key);
    if (!draft || this.currentKeys.get(target.runId) === key) return false;
    const { text, attachments } = change(draft);
    const [textRevision, attachmentRevision] = [draft.textRevision + 1, draft.attachmentRevision + 1];
    const revision = draft.revision + 1;
    this.#store(draft, { text, attachments: frozenCopies(attachments), revision, textRevision, attachmentRevision });
    return true;
  }

  /** The draft of a connection that was left comes back with that in another run. */
  moveLeft({ target, ...draft }: DraftSnapshot, runId: string): void {
    this.drafts.delete(this.key(target));
    this.epoch += 1;
    const moved = Object.freeze({ ...target, runId, epoch: this.epoch });
    this.drafts.set(this.key(moved), Object.freeze({ ...draft, target: moved }));
  }

  /** Writes a prepared text into an empty draft, or over another text if `replace` allows it. */
  prepareText(
    target: DraftTarget,
    expectedRevision: number,
    text: string,
    replace = false,
  ): { status: PreparationStatus } {
    const draft = this.read(target);
    if (!draft) return { status: 'target-invalid' };
    if (draft.revision !== expectedRevision) return { status: 'stale' };
    if (draft.text === text) return { status: 'unchanged' };
    if (draft.text && !replace) return { status: 'conflict' };
    const { status } = this.update(target, expectedRevision, { text, isCopy: true });
    return { status: status === 'updated' ? 'prepared' : status };
  }

  /** Records the engine session of a draft that has none yet. */
  bindSession(target: DraftTarget, sessionId: string): boolean {
    const draft = this.read(target);
    if (!draft || !sessionId.trim()) return false;
    if (draft.sessionId !== null) return draft.sessionId === sessionId;
    this.#store(draft, { sessionId });
    return true;
  }

  /** As `bindSession`, and moves a draft of another session over; what was prepared for it before is then stale. */
  renewSession(target: DraftTarget, sessionId: string): boolean {
    const draft = this.read(target);
    if (!draft || !sessionId.trim()) return false;
    if (draft.sessionId === null || draft.sessionId === sessionId) return this.bindSession(target, sessionId);
    this.#store(draft, { sessionId, revision: draft.revision + 1 });
    return true;
  }

  invalidatePreparation(target: DraftTarget): boolean {
    const draft = this.read(target);
    if (draft) this.#store(draft, { revision: draft.revision + 1 });
    return draft !== undefined;
  }

  /** What stands there now may be a password or key. */
  withhold(target: DraftTarget): void {
    const draft = this.read(target);
    if (draft) this.#store(draft, { withheld: draft.text.trim() });
  }

  /** Takes the run's handles away; its drafts stay. */
  suspendRun(runId: string): void {
    this.currentKeys.delete(runId);
  }

  closeRun(runId: string): void {
    this.currentKeys.delete(runId);
    for (const [key, draft] of this.drafts) if (draft.target.runId === runId) this.drafts.delete(key);
  }

  #store(draft: DraftSnapshot, change: Partial<DraftSnapshot>): void {
    const next = { ...draft, ...change };
    const withheld = next.text.includes(next.withheld) ? next.withheld : '';
    const copied = next.text === next.copied ? next.copied : '';
    this.drafts.set(this.key(draft.target), Object.freeze({ ...next, withheld, copied }));
  }
}

const EMPTY = {
  sessionId: null,
  text: '',
  attachments: Object.freeze([]),
  revision: 0,
  textRevision: 0,
  attachmentRevision: 0,
  withheld: '',
  copied: '',
};

function frozenCopies(attachments: readonly ChatAttachment[]): readonly ChatAttachment[] {
  return Object.freeze(attachments.map((attachment) => Object.freeze({ ...attachment })));
}

/** Compares field by field: every reader gets copies of its own. */
function sameAttachments(one: readonly ChatAttachment[], other: readonly ChatAttachment[]): boolean {
  return one.length === other.length && one.every((attachment, index) => sameFields(attachment, other[index]));
}

function sameFields(one: object, other: object | undefined): boolean {
  const fields = Object.entries(one);
  return (
    other !== undefined &&
    fields.length === Object.keys(other).length &&
    fields.every(([name, value]) => Object.hasOwn(other, name) && Object.is(value, Reflect.get(other, name)))
  );
}
