import type { ManagedSkill } from '../../../shared/boxes/managed-skill-view.ts';
import type { BoxStatus } from '../../../shared/boxes/status.ts';
import type { DeviceBox } from '../../box-manifest/index.ts';
import type { Dashboards } from '../../dashboard/index.ts';
import type { IsOffered } from '../planner/models.ts';
import type { ManagedConfigSession } from '../session/types.ts';
import { loadedSharedSkills } from '../skills/loaded.ts';
import type { SharedSkillEntry } from '../skills/state.ts';
import type { ModelOffer } from '../store/candidate.ts';
import type { UsageRuntime } from '../usage/runtime.ts';

export interface BoxesDeps {
  dashboards: Dashboards;
  rootUnavailable(): boolean;
  retireRuntimes(): Promise<boolean>;
  /** How many answers are running. */
  chatWork(): number;
  /** Has the engine checked in the background, and answers whether its program is there. */
  checkEngine(): boolean;
  /** Scheduled jobs on a box's model must not keep its address. Never rejects. */
  releaseJobs(): Promise<void>;
  /** The box's rows in the model library may have changed. */
  modelsChanged(): void;
}

/** What the engine's processes are guarded with. It outlives an activation, as a restart under way does. */
export interface Engines extends BoxesDeps {
  /** A write or a restart holds them: no answer may begin. */
  adopting: boolean;
}

export interface SyncWish {
  address?: string;
  expectedSerial?: string;
  /** Given when the user asked for the run. Called once the box's models stand in the profile, however many tries that took. */
  afterSync?(): Promise<void>;
}

/** The connected box, as far as the other profiles go by it. */
export interface KnownBox extends DeviceBox {
  isOffered: IsOffered;
  offer?: ModelOffer;
}

/** One profile's time with the box. The next activation gets a new record, so a late result changes nothing shown. */
export interface Activation {
  readonly engines: Engines;
  readonly generation: number;
  readonly root: string;
  readonly profileDir: string;
  readonly session: ManagedConfigSession;
  /** Its snapshot is what stands in the files; `inEffect` tells how much of that the engines use. */
  readonly state: BoxStatus;
  current(): boolean;
  /** The fingerprint of what an engine takes from a box. Throws when the files can't be read. */
  version(): string;
  /** The fingerprint before the present run. */
  baseline?: string;
  usage?: UsageRuntime;
  /** Quitting has begun. */
  finishing?: boolean;
  /** A run or a disconnect is under way. */
  synchronizing?: boolean;
  syncController?: AbortController;
  /** Of the run that is under way, or whose write was refused. */
  wish?: SyncWish;
  /** Saved, while a running engine still has what was there before. A restart that `failed` is not repeated by the clock. */
  pendingAdoption?: { version: string; failed?: boolean; code?: string };
  /** The other profiles have yet to follow this box. */
  behind?: KnownBox;
  /** Whether an engine reaches a service, by its name, as its chats have told. */
  readonly reached: Map<string, boolean>;
  /** The engines have restarted with services of the box: a service counts once a chat has told of it. */
  awaitsChat?: boolean;
  withdrawalRevision: number;
}

export const isUsable = (it: Activation) => it.current() && !it.finishing;
export const isOccupied = (it: Activation) => Boolean(it.synchronizing) || it.engines.adopting;

/** The shared skills that the profile's engine loads; nothing while the files can't be read. */
export function readSharedSkills({ root, state }: Activation, profile = state.profile): SharedSkillEntry[] | undefined {
  try {
    return loadedSharedSkills(root, profile);
  } catch {
    return undefined; // The health page names the file.
  }
}

/** As a page lists them. */
export const shownSkills = (it: Activation, profile?: string): ManagedSkill[] | undefined =>
  readSharedSkills(it, profile)?.map(({ id, name, version }) => ({ id, name, version }));

/** Nothing while the files can't be read: whatever depends on the fingerprint is then refused. */
export function readVersion(it: Activation): string | undefined {
  try {
    return it.version();
  } catch {
    return undefined; // The health page names the file.
  }
}
