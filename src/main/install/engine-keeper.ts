/** Who replaces the engine when: the user, the lockstep, or a start that finds a replacement left half done. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { RunOutcome } from '../../bridge/channels/install.ts';
import type { SendEvent } from '../../bridge/index.ts';
import type { AppWindow, Caller } from '../../platform/types.ts';
import { compatibilityWarning, ensureLocalDashboardCompatibility } from '../engine-patch/index.ts';
import { enginePlace, isBackendUpdateInFlight, redactInstallerText } from '../engine-state/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { captureRootLease, type RootLease } from '../roots/index.ts';
import { withBackendInstallLog } from './attempt-log/index.ts';
import { createLockstep } from './lockstep/index.ts';
import { interpreterPresent } from './program.ts';
import { noticeOf, type Tell } from './replacement/notices.ts';
import {
  adoptBackend,
  installBackend,
  type Replaced,
  type ReplacementParts,
  updateBackend,
} from './replacement/runs.ts';
import { readInstalledBackendRef, readNotedRef } from './replacement/stamp.ts';
import { discardReplacedEngines, putBackMissingEngine, replacementUnproved } from './replacement/way-back.ts';
import { asRunFailure, RunFailure } from './run-failure.ts';
import { seedZeroConfig } from './seeding/index.ts';

/** How long the end of the application waits for a run to undo its work. The next start settles what is left. */
const UNDO_LIMIT_MS = 10_000;

export interface KeeperParts extends ReplacementParts {
  rootUnavailable(): boolean;
  getMainWindow(): AppWindow | null | undefined;
  send: SendEvent;
  /** Gives a new installation its first model and the relay's token. */
  settleManagedModel?(): Promise<void>;
  /** Whether somebody works on the engine here, or is connected to another one for now. */
  isEngineNeeded(): Promise<boolean>;
  whenEngineIsFree(): Promise<void>;
}

export function createEngineKeeper(parts: KeeperParts) {
  const quit = new AbortController();
  const underWay = new Set<Promise<unknown>>();
  const captureLease = () => captureRootLease(() => parts.rootUnavailable() || quit.signal.aborted);

  /** Runs a replacement inside its attempt log. */
  function replace(way: typeof installBackend, current: RootLease, tell: Tell, unasked = false): Promise<Replaced> {
    const onProgress: Tell = (progress) => void (current() && tell(progress));
    const log = {
      logRoot: join(enginePaths.OSTREL_HOME, 'logs'),
      operation: way === installBackend ? ('install' as const) : ('update' as const),
      target: parts.ref(),
      onIncomplete: () => onProgress(noticeOf('log-incomplete', '[backend-install-log] logging-incomplete\n')),
    };
    const parentWindow = parts.getMainWindow() ?? undefined;
    const isNeeded = unasked ? parts.isEngineNeeded : async () => false;
    const run = { onProgress, current, signal: quit.signal, parentWindow, isNeeded };
    const running = withBackendInstallLog(log, () => way(parts, run));
    underWay.add(running);
    return running.finally(() => underWay.delete(running));
  }

  const tellWindow: Tell = (progress) => void parts.send('backend-update-progress', progress);

  const lockstep = createLockstep({
    ref: parts.ref,
    installedRef: readInstalledBackendRef,
    installed: () => interpreterPresent() || existsSync(enginePaths.OSTREL_SCRIPT),
    inUse: () => enginePlace() === 'local',
    whenFree: parts.whenEngineIsFree,
    captureLease,
    updateInFlight: isBackendUpdateInFlight,
    update(current, { repair, unasked }) {
      const fetchedAlready = !repair && readInstalledBackendRef() === null && readNotedRef() === parts.ref();
      return replace(fetchedAlready ? adoptBackend : updateBackend, current, tellWindow, unasked);
    },
    publish: (status) => void parts.send('backend-update', status),
  });

  /** A run that the user asked for; its progress goes to the page that asked. */
  async function runForUser(caller: Caller, kind: 'install' | 'update'): Promise<RunOutcome> {
    const current = captureLease();
    const wasBusy = isBackendUpdateInFlight();
    const tell: Tell = (progress) => void (caller.gone || caller.send('install-progress', progress));
    try {
      const running = replace(kind === 'install' ? installBackend : updateBackend, current, tell);
      // Chats stay open during an update, and must hear that their engine is going away.
      if (kind === 'update' && !wasBusy) await lockstep.report(current, () => running);
      const { keptAt } = await running;
      if (kind === 'update' && !current()) throw new RunFailure('root-locked');
      if (kind === 'install' && current()) {
        await seedZeroConfig(parts.resources);
        await parts.settleManagedModel?.();
      }
      lockstep.acknowledgeVerifiedBackendRepair(current);
      const warning = kind === 'update' && compatibilityWarning(await ensureLocalDashboardCompatibility());
      if (warning) tell(noticeOf('patch-failed', `Dashboard compatibility warning: ${redactInstallerText(warning)}\n`));
      return { success: true, ...(keptAt && { keptAt }) };
    } catch (error) {
      const { code, reason } = asRunFailure(error);
      return { success: false, error: code, ...(reason && { reason }) };
    }
  }

  /**
   * Finishes or undoes what a killed run left. Called before anything else uses the engine: by its first wait a missing
   * engine is back, and an unproved one is closed to everybody else. Never rejects.
   */
  async function settleReplacement(): Promise<void> {
    try {
      await putBackMissingEngine();
      if (replacementUnproved() && enginePlace() !== 'ssh') {
        const current = captureLease();
        await lockstep.report(current, () => replace(adoptBackend, current, tellWindow));
      } else {
        await discardReplacedEngines();
      }
    } catch (error) {
      console.error('[engine] an unfinished replacement could not be settled:', error);
    }
  }

  /** For the end of the application: ends the installer, and waits until the old engine is back. */
  async function abandonReplacement(): Promise<void> {
    quit.abort();
    await Promise.race([Promise.allSettled(underWay), wait(UNDO_LIMIT_MS, undefined, { ref: false })]);
  }

  return { lockstep, runForUser, settleReplacement, abandonReplacement };
}

export type EngineKeeper = ReturnType<typeof createEngineKeeper>;
