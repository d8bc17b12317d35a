/*
 * Answers the config health requests. Reports come from one audit, kept for the life of the
 * handlers because it remembers when each profile's findings last changed. A fix is looked up by
 * issue code, planned and written in one step, then logged and announced. For engines reached over
 * http or ssh the report is empty, while the fix log is served everywhere.
 */
import type { configHealthChannels } from '../../bridge/channels/config-health.ts';
import type { Served } from '../../bridge/index.ts';
import type { ConfigFixResult } from '../../shared/engine/config-health.ts';
import { t } from '../../shared/i18n/index.ts';
import { setEnvValues } from '../engine-files/index.ts';
import { assertProfileExists, profileOrActive } from '../profile-paths/index.ts';
import { createAudit } from './audit.ts';
import type { Say } from './checks.ts';
import { appendConfigFixLog, maskKey, readConfigFixLog } from './fix-log.ts';
import { FIXES, type FixPlan } from './fixes.ts';

interface ConfigHealthDeps {
  getAppLocale(): string;
  /** A fix has written the profile's `.env`, which its processes read only when they start. */
  keysChanged(profile: string): Promise<unknown>;
  /** The user wants to know whether all is right by now. */
  checkedAgain(profile: string): Promise<unknown>;
}

export function createConfigHealthHandlers({ getAppLocale, keysChanged, checkedAgain }: ConfigHealthDeps) {
  // The locale is asked for with each text, so a change of language shows in the next report.
  const say: Say = (key, values) => t(`health.${key}`, getAppLocale(), values);
  const audit = createAudit(say);
  const named = profileOrActive;

  async function autoFixIssue(
    code: string,
    profile: string,
    context: Record<string, string>,
  ): Promise<ConfigFixResult> {
    // Also the answer for a code without a fix.
    let plan: FixPlan = { ok: false, message: say('fixes.none', { code }) };
    const fix = FIXES.get(code);
    if (!fix) return plan;
    assertProfileExists(profile);
    // The plan is made inside the callback, from the same values that the write builds on. The
    // callback has to run before `setEnvValues` returns, since `plan` is read right after it.
    // Without writes it hands back an empty object.
    setEnvValues((env) => {
      plan = fix({ env, profile, context, say });
      return Object.fromEntries((plan.writes ?? []).map(({ key, value }) => [key, value]));
    }, profile);

    const { ok, message, writes } = plan;
    if (writes) {
      const fixed = { ts: Date.now(), issueCode: code, action: 'autofix' as const };
      // A failed log entry does not reject, so `keysChanged` still runs after the key was written.
      await appendConfigFixLog(
        writes.map(({ from, to, value }) => ({ ...fixed, from, to, profile, valueMasked: maskKey(value) })),
      );
      await keysChanged(profile);
    }
    // The writes stay behind, because they hold the keys in full.
    return { ok, message };
  }

  // An engine elsewhere has files of its own, of which those here say nothing.
  const nothingToReport = (profile?: string) => audit.emptyReport(named(profile));
  const elsewhere = { 'get-config-health': nothingToReport, 'rerun-config-health': nothingToReport };
  return {
    local: {
      'get-config-health': (profile) => audit.runConfigHealthCheck(named(profile)),
      'rerun-config-health': async (profile) => {
        const report = await audit.runConfigHealthCheck(named(profile), { askAgain: true });
        // Not awaited, so the report does not wait for whatever the callback starts.
        void checkedAgain(named(profile));
        return report;
      },
      'autofix-config-issue': (code, profile, context) => autoFixIssue(code, named(profile), context ?? {}),
    },
    http: elsewhere,
    ssh: elsewhere,
    everywhere: { 'get-config-fix-log': (most) => readConfigFixLog(most) },
  } satisfies Served<typeof configHealthChannels>;
}
