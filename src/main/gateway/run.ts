import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { GatewayStartResult } from '../../shared/engine/gateway.ts';
import type { GivenSettings, RuntimeCredentialIdentity, RuntimeSnapshot } from '../cloud/index.ts';
import type { GatewayOwnershipProbe, ProcessMark } from '../processes/index.ts';
import { createApiAvailability } from './availability.ts';
import { createDuties } from './keeper/duties.ts';

/** A gateway process that this run started. On Windows it is a launcher, and the gateway proper is its child. */
export interface GatewayChild {
  readonly proc: ChildProcess;
  readonly runtimeIdentity: RuntimeCredentialIdentity;
  /** With which it answers, whatever the settings say by now. */
  readonly apiKey: string;
  readonly settings: GivenSettings | undefined;
  /** Started after the engine was proved to keep an organisation's rules. */
  readonly orgPolicyProven: boolean;
  launcherStart?: number;
  boundRuntime?: ProcessMark;
  /** A start looks ten times a second; each finding is logged once. */
  readonly diagnosticSeen: Set<string>;
}

/** What stopping and watching need of the client of a profile's private server. */
interface PrivateServerLifecycle {
  stop(): void;
  cancelPendingStart(): void;
  hasActiveLifecycle(): boolean;
  hasObservedActivity(): Promise<boolean>;
  needsRelayRestart(): boolean;
}

interface PrivateServerRuntime extends RuntimeSnapshot {
  proc: ChildProcess;
}

interface GatewayStart {
  outcome: Promise<GatewayStartResult>;
  began: number;
  /** With `givesWay` it ends for whoever wants all gateways at rest: nobody has asked for it, or waits for it any more. */
  terms: { givesWay?(): boolean };
}

interface QueuedRestart {
  outcome: Promise<boolean>;
  /** Whether one more request may count on this restart. */
  serves(lease: unknown, stillWanted: unknown): boolean;
}

/** All that this run of the application knows of gateways. Every map is keyed by the profile's name, "default" included. */
export type GatewayRun = ReturnType<typeof createGatewayRun>;

export function createGatewayRun(probe: GatewayOwnershipProbe, platform: NodeJS.Platform = process.platform) {
  const turns = new Map<string, Promise<unknown>>();

  return {
    probe,
    platform,
    /** Differs for every run, also when the system gives the pid again. */
    instanceId: randomUUID() as string,
    availability: createApiAvailability(probe),

    gatewayProcesses: new Map<string, GatewayChild>(),
    /** Started or adopted by this run. */
    appStartedProfiles: new Set<string>(),
    /** How many processes were started for the profile; each has read the settings of its moment. */
    spawnCounts: new Map<string, number>(),
    /** They hear the profile once a new process answers. */
    startListeners: new Set<(profile: string) => void>(),
    gatewayStartByProfile: new Map<string, GatewayStart>(),
    /** How many want all gateways at rest, and wait until the starts under way have given way. */
    restWanted: 0,
    gatewayRestartByProfile: new Map<string, QueuedRestart>(),
    gatewayRestartQueueTail: Promise.resolve() as Promise<unknown>,

    /** What the keeper has to start. */
    duties: createDuties(),
    /** What ends each rest of the keeper's. */
    keeperRests: new Set<() => void>(),
    /** Of a call that comes between its last look and its rest, only this tells. */
    keeperCalls: 0,
    callKeeper(): void {
      this.keeperCalls += 1;
      for (const wake of this.keeperRests) wake();
    },
    /** They wait for the keeper's next start. */
    awaited: new Map<string, PromiseWithResolvers<boolean>>(),
    /** Since when this run knows a gateway to be up, which it hasn't ended itself. */
    upSince: new Map<string, number>(),
    /** Whether the keeper is at work. */
    isKept: false,
    /** Whether the system ends everything. */
    isShutDown: (): boolean => false,
    /** Windows: launchers of inherited gateways that were stopped, until they are seen gone. */
    pendingRetirementLaunchers: new Map<string, ProcessMark>(),
    privateServerClients: new Map<string, PrivateServerLifecycle>(),
    privateServerByProfile: new Map<string, PrivateServerRuntime>(),

    /**
     * Looking at processes takes time, in which the application goes on. So whoever decides about a profile's gateway,
     * and acts on it, takes a turn; within a turn nobody asks for another.
     */
    inTurn<T>(profile: string, work: () => Promise<T>): Promise<T> {
      const done = (turns.get(profile) ?? Promise.resolve()).then(work, work);
      turns.set(profile, done);
      return done;
    },
  };
}

export const isChildProcessAlive = (proc: ChildProcess | undefined): proc is ChildProcess & { pid: number } =>
  proc?.pid !== undefined && proc.exitCode === null && proc.signalCode === null;

/** The process that this run started for the profile, while it lives. */
export function liveChild(run: GatewayRun, profile: string): GatewayChild | undefined {
  const child = run.gatewayProcesses.get(profile);
  return isChildProcessAlive(child?.proc) ? child : undefined;
}

export const logGatewayError = (profile: string, text: string) => console.error(`[gateway:${profile}] ${text}`);

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
