/** When the keeper starts which gateway: its rules alone, without a clock of their own. All moments are in milliseconds. */
import type { GatewayStartResult } from '../../../shared/engine/gateway.ts';

/** After a start that failed; each next one is twice as long. After a crash it is `SECOND_LOOK_MS`. */
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 30 * 60_000;
/** Only one that hangs takes so long. Should a computer be that slow, the next try gets further, and longer. */
const FIRST_PATIENCE_MS = 180_000;
const LONGEST_PATIENCE_MS = 720_000;
/** Side by side they would slow each other down. */
const ALONE_MS = 30_000;
const LOOK_MS = 60_000;
/** The engine's own restart leaves a gateway down for a moment. */
const SECOND_LOOK_MS = 20_000;
/** One that ends sooner has crashed; after some crashes it counts as one that can't start, or a messenger would shut it out. */
const SOUND_MS = 600_000;
const MOST_CRASHES = 3;
/** Whoever holds a profile doesn't tell when it lets go. */
const HELD_MS = 250;

/** A gateway that is to run, and may be down. */
export interface Duty {
  readonly profile: string;
  /** From then on it may be started. */
  due: number;
  failures: number;
  /** Why its last start came to nothing. */
  failure?: GatewayStartResult;
}

/** Of a gateway that was up `since` then. */
interface GatewayEnd {
  since: number;
  lasted: number;
  /** What is to be said if it ends again and again. */
  failure: GatewayStartResult;
}

export function createDuties() {
  const duties = new Map<string, Duty>();
  /** Since when they are known to be down. */
  let suspects = new Map<string, number>();
  /** The last end of each, and how many in a row came soon. */
  const ends = new Map<string, GatewayEnd & { crashes: number }>();
  let isFirstLook = true;
  let nextLook = Number.NEGATIVE_INFINITY;
  /** Whoever ends a gateway on its way up may be removing the program, and isn't to meet the next one. */
  let quietUntil = Number.NEGATIVE_INFINITY;

  /** It is to run, and may have just been ended. */
  function add(profile: string, now: number): void {
    duties.set(profile, { profile, due: now, failures: 0 });
  }

  function failed(duty: Duty, failure: GatewayStartResult, now: number): void {
    duty.failures += 1;
    duty.failure = failure;
    duty.due = now + Math.min(FIRST_PAUSE_MS * 2 ** (duty.failures - 1), LONGEST_PAUSE_MS);
    quietUntil = now + FIRST_PAUSE_MS;
  }

  function addCrashed(profile: string, now: number): void {
    const duty = { profile, due: now, failures: 0 };
    duties.set(profile, duty);
    const end = ends.get(profile);
    if (!end || end.crashes <= MOST_CRASHES) return;
    duty.failures = end.crashes;
    failed(duty, end.failure, now);
  }

  return {
    add,
    /** For a profile that is deleted. */
    forget: (profile: string) => void duties.delete(profile),
    failureOf: (profile: string) => duties.get(profile)?.failure,
    has: (profile: string) => duties.has(profile),

    /** What has kept it down may be mended. Without a profile, that goes for all. */
    hurry(now: number, profile?: string): void {
      for (const duty of duties.values())
        if (duty.failures > 0 && (profile ?? duty.profile) === duty.profile) add(duty.profile, now);
    },

    untilLook: (now: number) => Math.max(nextLook - now, 0),
    /**
     * Only what was down at two looks in a row counts; at the first look of all, what went down with the computer. Of the
     * `doubtful`, the last run has left a process that may be on its way up: that has some more time, and is ended then.
     */
    looked(down: readonly string[], now: number, doubtful: readonly string[] = [], began = now): void {
      const since = (profile: string) => suspects.get(profile) ?? now;
      const isProved = (profile: string) =>
        doubtful.includes(profile)
          ? now - since(profile) >= LOOK_MS
          : isFirstLook || now - since(profile) >= SECOND_LOOK_MS;
      for (const profile of down) if (isProved(profile) && !duties.has(profile)) addCrashed(profile, now);
      isFirstLook = false;
      // What has ended since the look began may have been up when its turn came.
      const missed = [...suspects.keys()].filter((profile) => since(profile) >= began);
      const all = [...down, ...missed].filter((profile) => !duties.has(profile));
      suspects = new Map(all.map((profile) => [profile, since(profile)]));
      const ages = [...suspects.values()].map((moment) => now - moment); // each is looked at every 20 s
      nextLook = now + Math.min(LOOK_MS, ...ages.map((age) => SECOND_LOOK_MS - (age % SECOND_LOOK_MS)));
    },
    hasEnded: (profile: string, since: number | undefined) => ends.get(profile)?.since === since,
    /** Its process has ended by itself: that is the first of the two looks. */
    ended(profile: string, end: GatewayEnd, now: number): void {
      const last = ends.get(profile);
      if (last?.since === end.since) return;
      ends.set(profile, { ...end, crashes: end.lasted < SOUND_MS ? (last?.crashes ?? 0) + 1 : 0 });
      suspects.set(profile, now);
      nextLook = Math.min(nextLook, now + SECOND_LOOK_MS);
    },

    /** Those that may be started now. One that has failed before stands behind the others. */
    due(now: number): Duty[] {
      const order = ({ failures, due }: Duty) => (failures > 0 ? now : 0) + due;
      const due = [...duties.values()].filter((it) => it.due <= now && quietUntil <= now);
      return due.sort((one, other) => order(one) - order(other));
    },

    /** Those that have never failed: the end of the application takes them along. */
    fresh: (): Duty[] => [...duties.values()].filter(({ failures }) => failures === 0),

    /** For how long the others wait for its start; for a further try of one that may hang, they don't. */
    alone: ({ failures }: Duty) => (failures > 0 ? 0 : ALONE_MS),
    patience: ({ failures }: Duty) => Math.min(FIRST_PATIENCE_MS * 2 ** failures, LONGEST_PATIENCE_MS),

    /** It runs, or isn't wanted any more. What has been asked since stays. */
    done(duty: Duty): void {
      if (duties.get(duty.profile) === duty) duties.delete(duty.profile);
    },
    failed,
    /** It came to nothing, though its user had asked for it: that is known at once, not only after a try of the keeper's. */
    askedInVain(profile: string, failure: GatewayStartResult, now: number): void {
      const duty = duties.get(profile);
      if (duty) failed(duty, failure, now);
    },

    /** For how long nothing can be started. */
    pause(now: number): number {
      const moments = [...duties.values()].map(({ due }) => Math.max(due, quietUntil));
      return Math.max(Math.min(...moments, now + LOOK_MS) - now, HELD_MS);
    },
  };
}
