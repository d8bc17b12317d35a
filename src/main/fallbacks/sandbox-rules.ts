/** When a start on Windows does without the browser's sandbox, which on some machines lets no window come up. */
import { fieldsOf } from '../../shared/record.ts';

const ALL_APPLICATION_PACKAGES_SID = 'S-1-15-2-2';
/** STATUS_BREAKPOINT, read as a signed number. */
const WINDOWS_SANDBOX_BREAKPOINT_EXIT = -2147483645;
const BOOT_ABORTS_BEFORE_FALLBACK = 2;
const FALLBACK_REASONS = ['gpu-breakpoint', 'renderer-crash-loop', 'boot-loop'] as const;
const STATES = ['booting', 'fallback', 'ok'] as const;
const NO_SANDBOX = '--no-sandbox';

export type FallbackReason = (typeof FALLBACK_REASONS)[number];

/** What one start leaves for the next. "booting" is still there when it ended before its window was shown. */
interface SandboxMarker {
  state: (typeof STATES)[number];
  reason?: FallbackReason;
  /** Of the application, when the fallback began. */
  version?: string;
  /** The sandbox is being tried again, with a new version. */
  reprobe?: true;
  bootAborts?: number;
}

interface SandboxLaunch {
  platform: NodeJS.Platform;
  argv: string[];
  env: NodeJS.ProcessEnv;
  version: string;
}

interface SandboxDecision {
  /** Run without the sandbox. */
  enable: boolean;
  reason: 'already-enabled' | 'sticky-fallback' | 'reprobe-failed' | 'boot-loop' | null;
  nextMarker: SandboxMarker;
}

export const isSwitchedOn = (value = '') => ['1', 'true', 'yes', 'on'].includes(value.trim().toLowerCase());

const alreadyHasNoSandbox = (argv: string[], env: NodeJS.ProcessEnv) =>
  argv.includes(NO_SANDBOX) || isSwitchedOn(env.QUORVEL_DISABLE_SANDBOX);

/** Null without a valid state; any other field that makes no sense is dropped. */
export function parseSandboxMarker(stored: unknown): SandboxMarker | null {
  const fields = fieldsOf(stored);
  const state = STATES.find((known) => known === fields.state);
  if (!state) return null;
  const reason = FALLBACK_REASONS.find((known) => known === fields.reason);
  const { version, reprobe } = fields;
  const bootAborts = Number(fields.bootAborts);
  return {
    state,
    ...(reason && { reason }),
    ...(typeof version === 'string' && version && { version }),
    ...(reprobe === true && { reprobe }),
    ...(Number.isInteger(bootAborts) && bootAborts > 0 && { bootAborts }),
  };
}

export const fallbackMarker = (reason: FallbackReason, version: string): SandboxMarker => ({
  state: 'fallback',
  reason,
  ...(version && { version }),
});

export const markerAfterSuccessfulBoot = (fallback: FallbackReason | undefined, version: string): SandboxMarker =>
  fallback ? fallbackMarker(fallback, version) : { state: 'ok' };

/** The first rule that fits decides. */
export function decideWindowsSandboxLaunch(launch: SandboxLaunch, marker: SandboxMarker | null): SandboxDecision {
  const { platform, argv, env, version } = launch;
  const sandboxed = (more?: Partial<SandboxMarker>): SandboxDecision => ({
    enable: false,
    reason: null,
    nextMarker: { state: 'booting', ...more },
  });
  const without = (reason: SandboxDecision['reason'], nextMarker: SandboxMarker) => ({
    enable: true,
    reason,
    nextMarker,
  });

  if (platform !== 'win32') return sandboxed();
  if (alreadyHasNoSandbox(argv, env))
    return without('already-enabled', marker?.state === 'fallback' ? marker : { state: 'booting' });
  if (marker?.state === 'fallback') {
    if (marker.version && version && marker.version !== version) return sandboxed({ reprobe: true, bootAborts: 0 });
    return without('sticky-fallback', { ...marker, version: marker.version || version || undefined });
  }
  if (marker?.state !== 'booting') return sandboxed();
  if (marker.reprobe) return without('reprobe-failed', fallbackMarker('boot-loop', version));
  const bootAborts = (marker.bootAborts ?? 0) + 1;
  if (bootAborts >= BOOT_ABORTS_BEFORE_FALLBACK) return without('boot-loop', fallbackMarker('boot-loop', version));
  return sandboxed({ bootAborts });
}

const isWindowsSandboxBreakpointExit = (exitCode: number) => (exitCode | 0) === WINDOWS_SANDBOX_BREAKPOINT_EXIT;

/** A process of the browser that ended by itself. */
export interface GoneChild {
  type: string;
  exitCode: number;
}

export const isGpuChild = ({ type }: GoneChild) => type.toLowerCase() === 'gpu';

export const shouldRelaunchForGpuSandboxCrash = (child: GoneChild) =>
  isGpuChild(child) && isWindowsSandboxBreakpointExit(child.exitCode);

export const buildNoSandboxRelaunchArgs = (words: string[]) => [
  ...words.filter((word) => word !== NO_SANDBOX),
  NO_SANDBOX,
];

/** Read and execute, for the folder and all that is or will be in it. */
export const buildIcaclsGrantArgs = (folder: string) => [
  folder,
  '/grant',
  `*${ALL_APPLICATION_PACKAGES_SID}:(OI)(CI)(RX)`,
  '/T',
  '/C',
  '/Q',
];
