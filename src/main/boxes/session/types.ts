import type { AllowedOffer, DeviceBox } from '../../box-manifest/index.ts';
import type { Artifact } from '../distribution.ts';
import type { IsOffered } from '../planner/models.ts';
import type { ManagedPlan } from '../planner/types.ts';
import type { SkillStore } from '../skills/store.ts';
import type { ManagedApplyInput, ModelOffer, StoreRejection } from '../store/candidate.ts';

type Awaitable<T> = T | Promise<T>;

/** What gives the engine's processes free again; nothing when they are busy. */
export type Admission = Awaitable<(() => void) | null | undefined>;

/** An operation whose admission isn't given here writes at once. */
export interface ManagedSessionOptions {
  identityRoot: string;
  profileDir: string;
  artifact: Artifact;
  /** True while nothing may be written. */
  locked: () => boolean;
  /** Stops every engine process of the data root; true when all ended cleanly. */
  retireRuntimes: () => Awaitable<boolean>;
  skillStore?: SkillStore;
  /** For an apply that has to recover first. */
  beginAdoption?: () => Admission;
  /** For an ordinary apply, which stops nothing. */
  beginUpdate?: () => Admission;
  beginDisconnect?: (profiles: string[]) => Admission;
  retireDisconnectedProfiles?: (profiles: string[]) => Awaitable<boolean>;
  /** Asked after an ordinary apply: "pending" while running engines still use what was there before. */
  runtimeAdoption?: () => 'pending' | 'ready';
  onDisconnect?: (profiles: string[]) => void;
}

export type SessionStatus =
  | 'disabled'
  | 'stopped'
  /** Another operation of this session is under way. */
  | 'busy'
  | 'blocked'
  | 'recovery-required'
  /** Admission was refused. */
  | 'runtime-busy'
  | 'runtime-not-clean'
  | 'ready'
  | 'unchanged'
  | 'committed'
  /** Written, but running engines have yet to take it over. */
  | 'saved'
  | 'failed';

export interface SessionResult {
  status: SessionStatus;
  plan?: ManagedPlan;
  rejection?: StoreRejection;
}

/** The one way by which a box changes a data root. Every refusal is a status. */
export interface ManagedConfigSession {
  /** Fires when the session stops. */
  signal: AbortSignal;
  stop(): void;
  /** Settles the journals of a killed run, in all profiles; "ready" when none is left. Needs no network. */
  start(): Promise<SessionStatus>;
  apply(input: ManagedApplyInput): Promise<SessionResult>;
  /** Takes what this box brought out of all profiles; "committed" when it is gone. */
  disconnect(serial: string): Promise<SessionStatus>;
  /**
   * Brings what the boxes wrote into the other profiles in line with the connected one: its address, what it offers no
   * more, and all that is left of a box before it. Of `offer` it gives the models to whoever names one and lacks it.
   * "busy" and its like mean that this is still to be done.
   */
  follow(
    box: DeviceBox,
    isOffered: IsOffered,
    offer?: ModelOffer,
  ): Promise<{ status: SessionStatus; changed: string[] }>;
  rememberBox(previous: DeviceBox, next: DeviceBox): boolean;
  /** Notes the user's yes; the next synchronisation acts on it. */
  allow(serial: string, offers: readonly AllowedOffer[]): boolean;
}
