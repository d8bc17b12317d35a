import { AsyncLocalStorage } from 'node:async_hooks';
import { fixedBackendUpdateDiagnostic } from '../../../shared/engine/diagnostics.ts';
import { type Attempt, type InstallLogOptions, openAttempt } from './attempt.ts';
import { vetFields } from './vetting.ts';

export type InstallEventRecorder = (event: string, fields?: Record<string, unknown>) => void;

/** The attempt travels with the run's asynchronous context, so that two runs never write into each other's log. */
const active = new AsyncLocalStorage<Attempt>();
const REASON_LENGTH = 8192;

/** Runs `body` inside one attempt log and returns its outcome; inside another attempt it simply runs. */
export async function withBackendInstallLog<T>(options: InstallLogOptions, body: () => T | Promise<T>): Promise<T> {
  if (active.getStore()) return body();
  const attempt = openAttempt(options);
  return active.run(attempt, async () => {
    try {
      const value = await body();
      await attempt.finish('success');
      return value;
    } catch (error) {
      await attempt.finish('error', error);
      throw error;
    }
  });
}

/** Records what happens in the present run, also from callbacks outside of its context. */
export function captureInstallEventRecorder(): InstallEventRecorder {
  const attempt = active.getStore();
  return (event, fields = {}) => attempt?.event(event, vetFields(fields));
}

/** Records lines that were redacted, and diagnostics that were vetted. */
export function captureOutputRecorder(): (
  event: 'output' | 'core-diagnostic',
  fields: Record<string, unknown>,
) => void {
  const attempt = active.getStore();
  return (event, fields) => attempt?.event(event, fields);
}

export function recordInstallDiagnostic(value: unknown): void {
  const diagnostic = fixedBackendUpdateDiagnostic(value);
  if (diagnostic) active.getStore()?.event('diagnostic', { ...diagnostic });
}

export function recordDiagnosticChildNotRetired(): void {
  active.getStore()?.event('diagnostic', { cause: 'diagnostic-child-not-retired' });
}

/** `reason` must be redacted. */
export function recordBackendStartup(ready: boolean, reason?: string): void {
  const why = reason === undefined ? {} : { reason: reason.slice(0, REASON_LENGTH) };
  active.getStore()?.event('verification', { usable: ready, ...why });
}
