/*
 * Plans the repairs, one function for each issue code in `FIXES`. A plan carries the message for
 * the user and, if something has to change, the values to write; the caller puts those into `.env`
 * and logs them. A plan without writes leaves the file alone, whether it is ok or not.
 */
import type { ConfigFixRecord, ConfigFixResult } from '../../shared/engine/config-health.ts';
import { type EnvValues, getConfigValue } from '../engine-files/index.ts';
import { profilePaths } from '../profile-paths/index.ts';
import { NOT_PRINTABLE_ASCII, type Say } from './checks.ts';

/** A value that a fix puts into the profile's `.env`, and what the log says of it. */
interface FixWrite extends Pick<ConfigFixRecord, 'from' | 'to'> {
  key: string;
  /**
   * The full key, which must be masked before it is logged.
   */
  value: string;
}

export interface FixPlan extends ConfigFixResult {
  /**
   * Absent when there is nothing to change; the caller then skips the log and the restart notice.
   */
  writes?: FixWrite[];
}

/** Decides on the keys as they are now; it changes nothing itself. */
type Fix = (given: { env: EnvValues; profile: string; context: Partial<Record<string, string>>; say: Say }) => FixPlan;

const fixApiServerKeyPlacement: Fix = ({ env, profile, say }) => {
  const topLevel = getConfigValue('API_SERVER_KEY', profile)?.trim();
  // A blank top-level key counts as none. With `API_SERVER_KEY: top` and `api_server.token: deep`,
  // `top` wins.
  const value = topLevel || getConfigValue('api_server.token', profile)?.trim();
  if (!value) return { ok: false, message: say('fixes.nothingToMigrate') };
  if (env.API_SERVER_KEY?.trim()) return { ok: true, message: say('fixes.hasServerKey') };
  const from = topLevel ? 'configTopLevelProfile' : 'apiServerTokenProfile';
  const writes = [{ key: 'API_SERVER_KEY', value, from, to: profilePaths(profile).envFile }];
  return { ok: true, message: say('fixes.copiedServerKey'), writes };
};

const fixRuntimeEnvKeyMismatch: Fix = ({ env, context: { from, to }, say }) => {
  if (!from || !to) return { ok: false, message: say('fixes.missingContext') };
  // The context only names the keys. The value is read anew, as `.env` may have changed since the
  // report.
  const value = env[from]?.trim();
  if (!value) return { ok: false, message: say('fixes.nothingToCopy', { from }) };
  // A key that is already filled is never overwritten, so a repeated fix does no harm.
  if (env[to]?.trim()) return { ok: true, message: say('fixes.alreadyPopulated', { to }) };
  return { ok: true, message: say('fixes.copied', { from, to }), writes: [{ key: to, value, from, to }] };
};

const fixNonAsciiCredential: Fix = ({ env, context, say }) => {
  const keys = (context.keys ?? '').split(',').filter(Boolean);
  if (keys.length === 0) return { ok: false, message: say('fixes.noKeys') };
  // The check joins the names with commas. A value such as `a`, a zero-width space, a full-width
  // `ｂ` and `c` becomes `ac`. A key that would end up empty, or that has nothing to remove, is
  // left out.
  const writes = keys
    .map((key) => ({ key, value: (env[key] ?? '').replace(NOT_PRINTABLE_ASCII, ''), from: key, to: key }))
    .filter(({ key, value }) => value !== '' && value !== env[key]);
  if (writes.length === 0) return { ok: false, message: say('fixes.nothingToClean') };
  return { ok: true, message: say('fixes.cleaned', { keys: writes.map(({ key }) => key).join(', ') }), writes };
};

/**
 * The codes must match those of the findings marked `autoFixable`; another code gets the answer
 * that there is no fix.
 */
export const FIXES = new Map<string, Fix>([
  ['API_SERVER_KEY_NON_CANONICAL', fixApiServerKeyPlacement],
  ['UI_RUNTIME_ENVKEY_MISMATCH', fixRuntimeEnvKeyMismatch],
  ['NON_ASCII_CREDENTIAL', fixNonAsciiCredential],
]);
