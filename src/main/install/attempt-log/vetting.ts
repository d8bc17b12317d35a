import { IN_PROGRESS, installExitFailure, NOT_INSTALLED, SPAWN_FAILED, STARTUP_FAILED } from '../failure-texts.ts';

type Fields = Record<string, unknown>;

const CHECKS: Record<string, (value: unknown) => boolean> = {
  code: (value) => value === null || Number.isInteger(value),
  signal: (value) => value === null || (typeof value === 'string' && /^[A-Z0-9]{1,16}$/.test(value)),
  usable: (value) => typeof value === 'boolean',
  step: (value) => Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 7,
  spawnCode: (value) => ['ENOENT', 'EACCES', 'EPERM', 'ENOTDIR'].includes(value as string),
};

/** Keeps the fields whose values can't carry a secret. */
export function vetFields(fields: Fields): Fields {
  return Object.fromEntries(
    Object.keys(CHECKS)
      .filter((name) => name in fields && CHECKS[name]?.(fields[name]))
      .map((name) => [name, fields[name]]),
  );
}

export function vetTarget(target: string): string {
  return /^[a-z0-9][\w./-]{0,100}$/i.test(target) ? target : 'unknown';
}

const CAUSES: [cause: string, applies: (message: string) => boolean][] = [
  ['not-installed', (message) => message === NOT_INSTALLED],
  ['busy', (message) => message === IN_PROGRESS],
  [
    'ownership-unverified',
    (message) => ['backend-runtime-not-clean', 'backend-locker-cleanup-unverified'].includes(message),
  ],
  ['startup-failed', (message) => message.startsWith(STARTUP_FAILED)],
  [
    'installer-failed',
    (message) =>
      message === installExitFailure('offline', 1) ||
      ['Installation failed (exit code ', '引擎安装未完成', '引擎安装失败'].some((begin) => message.startsWith(begin)),
  ],
  ['spawn-failed', (message) => message.startsWith(SPAWN_FAILED.trim())],
];

/** One word for why a run ended. */
export function fixedCause(error: unknown): string {
  const message = error instanceof Error && typeof error.message === 'string' ? error.message : '';
  return CAUSES.find(([, applies]) => applies(message))?.[0] ?? 'unknown';
}
