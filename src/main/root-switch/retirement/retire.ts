import { isPort } from '../../../shared/account.ts';
import type { GatewayStopResult } from '../../gateway/index.ts';
import type { BrowserRetirementResult } from './browsers/stop.ts';

export interface RetirementParts {
  deleteSavedRelayToken(): void;
  forgetRelayToken(): void;
  gatewayProfiles(): string[];
  gatewayState(profile: string): 'pending' | 'tracked' | 'none';
  stopGateway(profile: string): Promise<GatewayStopResult>;
  stopDashboards(): Promise<{ clean: boolean }>;
  /** Jobs that were run by hand, and the workers of boards. */
  stopCommands(): Promise<{ clean: boolean }>;
  stopOffice(): Promise<{ clean: boolean }>;
  stopBrowsers(): Promise<BrowserRetirementResult>;
}

interface RetirementDiagnostic {
  clean: boolean;
  cause: string;
  /** The kind only: a message may name a path or a key. */
  exception?: string;
}

function exceptionDiagnostic(thrown: unknown): RetirementDiagnostic {
  const kinds = [
    [TypeError, 'type-error'],
    [RangeError, 'range-error'],
    [Error, 'error'],
  ] as const;
  const exception = kinds.find(([kind]) => thrown instanceof kind)?.[1] ?? 'non-error';
  return { clean: false, cause: 'exception', exception };
}

/** Runs one component, and logs how it went. One that throws is not clean, and keeps no other from its end. */
async function observeRetirement(
  component: string,
  step: () => RetirementDiagnostic | Promise<RetirementDiagnostic>,
  gatewayIndex?: number,
): Promise<boolean> {
  const began = performance.now();
  const diagnostic = await Promise.try(step).catch(exceptionDiagnostic);
  const durationMs = Math.round(performance.now() - began);
  const index = gatewayIndex === undefined ? {} : { gatewayIndex };
  console.warn('[runtime-retire] component', { component, ...diagnostic, durationMs, ...index });
  return diagnostic.clean;
}

const plainDiagnostic = ({ clean }: { clean: boolean }) => ({ clean, cause: clean ? 'clean' : 'not-clean' });

function browserDiagnostic({ clean, unverified, survivors }: BrowserRetirementResult): RetirementDiagnostic {
  if (clean || unverified === 0) return { clean, cause: clean ? 'clean' : 'not-clean' };
  return { clean, cause: survivors.length > 0 ? 'survivors-and-unverified' : 'unverified' };
}

/**
 * Ends all that holds the active root's credentials or files; true only when each is proved gone. `onPortConflict` hears
 * of a port when strangers on the gateways' ports are all that stands in the way.
 */
export async function retireRootRuntimes(
  parts: RetirementParts,
  onPortConflict?: (port: number) => void,
): Promise<boolean> {
  let profiles = ['default'];
  const conflicts: number[] = [];
  const done = (cause: string, step: () => void) => () => {
    step();
    return { clean: true, cause };
  };

  async function retireGateway(profile: string): Promise<RetirementDiagnostic> {
    const state = parts.gatewayState(profile);
    if (state === 'pending') return { clean: false, cause: 'api-start-pending' };
    if (state === 'none') return { clean: true, cause: 'no-runtime' };
    const { clean, cause, portConflict } = await parts.stopGateway(profile);
    if (!clean && cause === 'port-owner-mismatch' && isPort(portConflict)) conflicts.push(portConflict);
    return { clean, cause };
  }

  const listProfiles = () => {
    profiles = parts.gatewayProfiles();
  };
  const prepared = [
    observeRetirement('clear-token-relay', done('cleared', parts.deleteSavedRelayToken)),
    observeRetirement('clear-token-customer', done('cleared', parts.forgetRelayToken)),
    observeRetirement('profiles', done('listed', listProfiles)),
  ];
  const answers = await Promise.all([
    ...prepared,
    observeRetirement('debugBrowsers', () => parts.stopBrowsers().then(browserDiagnostic)),
    observeRetirement('dashboard', () => parts.stopDashboards().then(plainDiagnostic)),
    observeRetirement('office', () => parts.stopOffice().then(plainDiagnostic)),
    observeRetirement('commands', () => parts.stopCommands().then(plainDiagnostic)),
    ...profiles.map((profile, index) => observeRetirement('gateway', () => retireGateway(profile), index)),
  ]);

  const unclean = answers.filter((clean) => !clean).length;
  if (conflicts[0] !== undefined && conflicts.length === unclean) onPortConflict?.(conflicts[0]);
  return unclean === 0;
}
