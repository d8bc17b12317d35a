import { createStore } from '../../store.ts';
import {
  type DraftContent,
  DraftOwnership,
  type DraftPatch,
  type DraftSnapshot,
  type DraftTarget,
  type PreparationStatus,
  type UpdateStatus,
} from './ownership.ts';

/** A run's handle on its draft. It ends with the run, and with a change of its profile or connection. */
export interface DraftBinding {
  readonly target: DraftTarget;
  /** The same object until the draft changes; nothing once the handle has ended. */
  read(): DraftSnapshot | undefined;
  subscribe(listener: () => void): () => void;
  update(patch: DraftPatch, expectedRevision: number): { status: UpdateStatus };
  prepare(text: string, expectedRevision: number, replace?: boolean): { status: PreparationStatus };
  /** For what belongs to it after its connection was left. False as long as that is the current one. */
  updateLeft: (change: (draft: DraftSnapshot) => DraftContent) => boolean;
  bindSession(sessionId: string): boolean;
  /** What stands there now may be a password or key. */
  withhold(): void;
}

/** Stands for one connection identity; compared by identity alone. */
export type ConnectionScope = object;

/** The drafts of all tabs of the window, apart for each connection. */
export class DraftRuntime {
  readonly store = new DraftOwnership();
  readonly bindings = new Map<string, DraftBinding>();
  /** Raised by a change of any draft; each reader finds out by identity whether it was its own. */
  readonly #changes = createStore(0);
  readonly subscribe = this.#changes.subscribe;
  readonly occupied = new Map<string, boolean>();
  generation = 0;
  nextGeneration = 0;
  /** Weak: a forgotten connection must not stay for its drafts' sake. */
  readonly scopes = new WeakMap<ConnectionScope, number>();
  identified = false;
  readonly #onOccupancy: (runId: string, occupied: boolean) => void;

  constructor(onOccupancy: (runId: string, occupied: boolean) => void = () => {}, scope?: ConnectionScope) {
    this.#onOccupancy = onOccupancy;
    if (scope) this.identifyConnection(scope);
  }

  /** Says which connection the drafts typed so far belong to. Only the first word counts. */
  identifyConnection(scope: ConnectionScope): void {
    if (this.identified) return;
    this.scopes.set(scope, this.generation);
    this.identified = true;
  }

  bindRun(runId: string, profile: string): DraftBinding {
    const bound = this.bindings.get(runId);
    if (bound?.target.profile === profile && bound.target.connectionGeneration === this.generation) return bound;
    const { target } = this.store.open({ runId, profile, connectionGeneration: this.generation });
    const binding = this.#bindingOf(target);
    this.bindings.set(runId, binding);
    return binding;
  }

  /** Expires what was prepared for any draft; text and attachments stay. */
  invalidatePreparations(): void {
    for (const [runId, { target }] of this.bindings) if (this.store.invalidatePreparation(target)) this.changed(runId);
  }

  /** Moves every tab to the drafts of another connection. Without a scope that is a new, unknown one. */
  changeConnection(scope?: ConnectionScope): void {
    const known = scope && this.scopes.get(scope);
    if (known === undefined) this.nextGeneration += 1;
    this.generation = known ?? this.nextGeneration;
    if (scope) this.scopes.set(scope, this.generation);
    this.identified = true;
    for (const [runId, { target }] of [...this.bindings]) {
      this.store.suspendRun(runId);
      this.bindings.delete(runId);
      this.bindRun(runId, target.profile);
      this.changed(runId);
    }
  }

  /** What was typed there for engines that aren't connected now. It comes back with them. */
  leftOf({ runId, profile }: Pick<DraftTarget, 'runId' | 'profile'>): DraftSnapshot[] {
    return [...this.store.drafts.values()].filter(
      ({ target }) =>
        target.runId === runId && target.profile === profile && target.connectionGeneration !== this.generation,
    );
  }

  closeRun(runId: string): void {
    this.store.closeRun(runId);
    this.bindings.delete(runId);
    this.occupied.delete(runId);
    this.#changes.update((count) => count + 1);
  }

  changed(runId: string): void {
    const draft = this.bindings.get(runId)?.read();
    const occupied = hasContent(draft);
    if (occupied !== (this.occupied.get(runId) ?? false)) {
      this.occupied.set(runId, occupied);
      this.#onOccupancy(runId, occupied);
    }
    this.#changes.update((count) => count + 1);
  }

  #bindingOf(target: DraftTarget): DraftBinding {
    const { store } = this;
    const { runId } = target;
    return {
      target,
      read: () => store.read(target),
      subscribe: this.#changes.subscribe,
      update: (patch, expectedRevision) => {
        const result = store.update(target, expectedRevision, patch);
        if (result.status === 'updated') this.changed(runId);
        return result;
      },
      prepare: (text, expectedRevision, replace) => {
        const result = store.prepareText(target, expectedRevision, text, replace);
        if (result.status === 'prepared') this.changed(runId);
        return result;
      },
      updateLeft: (change) => store.updateLeft(target, change),
      bindSession: (sessionId) => {
        const before = store.read(target);
        const bound = store.renewSession(target, sessionId);
        if (bound && store.read(target) !== before) this.changed(runId);
        return bound;
      },
      withhold: () => {
        store.withhold(target);
        this.changed(runId);
      },
    };
  }
}

export function hasContent(draft: DraftContent | undefined): boolean {
  return draft !== undefined && (draft.text !== '' || draft.attachments.length > 0);
}

/** Whether a draft holds anything that closing its tab would lose. */
export function hasOwnContent(draft: DraftSnapshot | undefined): boolean {
  return draft !== undefined && (draft.text.trim() !== draft.copied.trim() || draft.attachments.length > 0);
}

/** Tells each time that the draft has lost all it held, until the returned function is called. */
export function onEmptied({ read, subscribe }: DraftBinding, tell: () => void): () => void {
  let held = hasContent(read());
  return subscribe(() => {
    const draft = read();
    if (held && draft && !hasContent(draft)) tell();
    held = hasContent(draft);
  });
}
