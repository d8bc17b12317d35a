import { setTimeout as wait } from 'node:timers/promises';
import type { BoxStatus } from '../../../shared/boxes/status.ts';
import type { ModelRoute } from '../../../shared/models/model-route.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { readSharedBox } from '../../box-manifest/index.ts';
import { enginePlace, isBackendUpdateInFlight } from '../../engine-state/index.ts';
import { enginePaths, profileHome, profileOrActive } from '../../profile-paths/index.ts';
import { captureRootLease, getArtifactCapabilities } from '../../roots/index.ts';
import { knowsBoxes } from '../distribution.ts';
import { pendingJournals } from '../session/leftovers.ts';
import { createManagedConfigSession } from '../session/session.ts';
import { createSkillStore } from '../skills/store.ts';
import { createUsageRuntime } from '../usage/runtime.ts';
import {
  type Activation,
  type BoxesDeps,
  type Engines,
  isOccupied,
  isUsable,
  readVersion,
  type SyncWish,
  shownSkills,
} from './activation.ts';
import { beginWrite, retireDisconnectedProfiles, seemsIdle } from './admission.ts';
import { adoptPreparedRuntime, isRouteOf, resumeAdoption, runtimeAdoption } from './adoption.ts';
import { catchUpElsewhere } from './elsewhere.ts';
import { inEffect } from './in-effect.ts';
import { takeReport } from './outcome.ts';
import { synchronize } from './run.ts';
import { boxRuntimeVersion } from './runtime-version.ts';

/** A laptop away from the office waits no longer than this for its box. */
const SWITCH_WAIT_MS = 2000;
/** An engine that is starting, or works for somebody else, doesn't say when it is done. */
const RETRY_MS = 2000;
/** What isn't reported before a disconnect never is; but the box may be the reason for it. */
const LAST_REPORT_MS = 2000;
const BOX_IS_GONE =
  /\b(APIConnectionError|ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|model_not_found|connection (error|refused)|model (not found|does not exist))\b/i;

export type Boxes = ReturnType<typeof createBoxes>;

/** The one owner of the active profile's dealings with a box. */
export function createBoxes(deps: BoxesDeps) {
  const engines: Engines = { ...deps, adopting: false };
  /** The boxes that refused this device. Another data root is another process. */
  const blocked = new Set<string>();
  let generation = 0;
  let active: Activation | undefined;
  let activating = 0;
  let quitting = false;
  /** Until the start has settled the profiles, a page can't bring the controller up. */
  let hasBegun = false;
  let retries: NodeJS.Timeout | undefined;
  let isAsking = false;
  /** What an activation that has ended hadn't done yet: the next one does it. */
  let unfinished: SyncWish | undefined;

  const live = () => (active?.current() ? active : undefined);

  function status(): BoxStatus {
    const it = live();
    if (!it)
      return { phase: 'disabled', profile: 'default', needsAddress: false, ...(activating > 0 && { isOpening: true }) };
    const { snapshot, ...state } = it.state;
    const serial = snapshot?.box.serialNumber;
    return {
      ...structuredClone(state),
      sharedSkills: shownSkills(it),
      ...(snapshot && { snapshot: inEffect(snapshot, it) }),
      ...(serial && { pendingReportDays: it.usage?.pendingReportDays(serial) }),
    };
  }

  function stop(): void {
    clearInterval(retries);
    generation += 1;
    active?.usage?.stop();
    active?.session.stop();
    active = undefined;
  }

  function begin(profile: string): Activation {
    const own = generation;
    const current = captureRootLease(() => own !== generation || deps.rootUnavailable() || enginePlace() !== 'local');
    const root = enginePaths.OSTREL_HOME;
    const profileDir = profileHome(profile);
    const it: Activation = {
      engines,
      generation,
      root,
      profileDir,
      current,
      version: () => boxRuntimeVersion(root, profileDir),
      withdrawalRevision: 0,
      reached: new Map(),
      state: { phase: 'idle', profile, contextId: String(generation), needsAddress: false },
      session: createManagedConfigSession({
        identityRoot: root,
        profileDir,
        artifact: getArtifactCapabilities(),
        locked: () => !current(),
        retireRuntimes: deps.retireRuntimes,
        skillStore: createSkillStore(root),
        beginAdoption: () => beginWrite(engines, 'recovery', [profile], current),
        beginUpdate: () => beginWrite(engines, 'update', [profile], current),
        beginDisconnect: (profiles) => beginWrite(engines, 'disconnect', profiles, current),
        retireDisconnectedProfiles: (profiles) => retireDisconnectedProfiles(engines, profiles),
        runtimeAdoption: () => runtimeAdoption(it),
      }),
    };
    return it;
  }

  async function open(profile: string): Promise<void> {
    // The start has tried these journals. Another try would end every engine, perhaps in the middle of an answer.
    if (pendingJournals(enginePaths.OSTREL_HOME).length > 0) return;
    const it = begin(profile);
    if ((await it.session.start()) !== 'ready' || !isUsable(it) || quitting || readVersion(it) === undefined)
      return it.session.stop();
    const box = readSharedBox(it.root);
    Object.assign(it.state, { needsAddress: !box?.address, connectedSerial: box?.serialNumber });
    resumeAdoption(it);
    active = it;
    retries = setInterval(tryAgain, RETRY_MS).unref();
    it.usage = createUsageRuntime({
      root: it.root,
      current: it.current,
      blocked,
      synchronize: () => synchronize(it),
      onReport: (result) => takeReport(it.state, result),
    });
    // A wish outlasts the restart of another profile's engines, beside which nothing can be synchronised.
    it.wish = unfinished ?? (box && {});
    unfinished = undefined;
    if (!it.wish) return;
    // Also while the box is out of reach: an earlier run may not have got to all profiles.
    if (box?.address) it.behind = { ...box, isOffered: () => true };
    await new Promise<void>((modelsReady, failed) => {
      synchronize(it, it.wish, modelsReady).then(modelsReady, failed);
    });
    void it.usage.report();
  }

  /** Never rejects, and never keeps its caller long: what can't be read leaves the box switched off. */
  async function activate(profile = profileOrActive()): Promise<void> {
    unfinished = live()?.wish ?? unfinished;
    stop();
    hasBegun = true;
    activating += 1;
    const opened = (async () => {
      if (!quitting && knowsBoxes(getArtifactCapabilities()) && enginePlace() === 'local') await open(profile);
    })()
      .catch((error) => console.warn('[intranet] switched off:', error.code ?? error.name))
      .finally(() => {
        activating -= 1;
      });
    await Promise.race([opened, wait(SWITCH_WAIT_MS, undefined, { ref: false })]);
  }

  /** Takes up what had to wait for the engines. */
  function goOn(): void {
    const it = live();
    if (!it || isOccupied(it) || deps.chatWork() > 0) return;
    void (it.wish ? synchronize(it, it.wish) : adoptPreparedRuntime(it).then(() => catchUpElsewhere(it)));
  }

  function mayRecover(profile: string): boolean {
    const isOff = hasBegun && !quitting && !live() && activating === 0;
    const isFree = isOff && enginePlace() === 'local' && !deps.rootUnavailable() && !isBackendUpdateInFlight();
    return isFree && profile === profileOrActive();
  }

  /** A try reads the whole box, and holds new answers back for a moment: the engines are asked first. */
  async function tryAgain(): Promise<void> {
    // A change of the login ends every lease, but the data root can be the same still.
    if (active && mayRecover(active.state.profile)) return activate(active.state.profile);
    const it = live();
    const pending = it?.pendingAdoption;
    const step = it?.wish ? 'write' : pending && !pending.failed ? 'restart' : it?.behind && 'write';
    if (!it || !step || isAsking || isOccupied(it) || deps.chatWork() > 0) return;
    const mark = (busy: boolean) => {
      isAsking = busy;
    };
    const asked = whileBusy(mark, () => seemsIdle(engines, step, it.state.profile));
    if (await asked.catch(() => false)) goOn(); // What couldn't be asked is asked again.
  }

  return {
    status,
    activate,
    stop,
    live,
    isAdopting: () => engines.adopting,
    notifyReplyEnded: goOn,

    /** After the connection was saved: an engine that is on this machine again gets its box back. */
    followPlace(): void {
      if (hasBegun && (enginePlace() !== 'local' || !live())) void activate();
    },

    /** What kept the box switched off may have been mended since. */
    async statusForPane(profile: string): Promise<BoxStatus> {
      if (mayRecover(profile) && deps.checkEngine()) await activate(profile);
      return status();
    },

    /** For a turn on one of the box's models: what to call at its end. A box that seems gone is looked for again. */
    captureModelRequest(profile: string, route: ModelRoute): ((error?: string) => void) | undefined {
      const it = live();
      if (it?.state.profile !== profile || !it.state.snapshot?.models.some((model) => isRouteOf(model, route)))
        return undefined;
      const { contextId } = it.state;
      let isOpen = true;
      return (error = '') => {
        if (isOpen && it.state.contextId === contextId && BOX_IS_GONE.test(error)) void synchronize(it);
        isOpen = false;
      };
    },

    /** Nothing when the box is gone, else why not. */
    async disconnect(contextId: string, serial: string): Promise<string | undefined> {
      const it = live();
      const connected = it?.state.snapshot?.box.serialNumber ?? it?.state.connectedSerial;
      if (!it || it.state.contextId !== contextId || !connected || serial !== connected) return 'context-changed';
      if (isOccupied(it) || it.finishing || deps.chatWork() > 0) return 'runtime-busy';
      const mark = (busy: boolean) => {
        it.synchronizing = busy;
      };
      // Whoever chooses another agent meanwhile wants no box back.
      const { wish } = it;
      it.wish = undefined;
      const outcome = await whileBusy(mark, async () => {
        await it.usage?.reportWithin(LAST_REPORT_MS);
        await deps.releaseJobs(); // Once the box's rows are gone, a job's address tells nobody whose it was.
        return it.session.disconnect(serial);
      });
      if (!it.current()) return 'context-changed';
      if (outcome !== 'committed') {
        it.wish = wish;
        return outcome;
      }
      await activate(it.state.profile);
      deps.modelsChanged();
      return undefined;
    },

    /** `work` deletes the profile's store or puts another in its place: what was spent there is counted first. */
    countUsageBefore: <T>(profile: string, work: () => Promise<T>): Promise<T> =>
      live()?.usage?.countBefore(profile, work) ?? work(),

    /** The last report, within five seconds. */
    async finish(): Promise<void> {
      quitting = true;
      if (!active) return;
      active.finishing = true;
      active.session.stop();
      await active.usage?.finish();
    },
  };
}
