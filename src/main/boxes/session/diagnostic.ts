/*
 * Sums up one apply as a single JSON line on the console. The caller updates the trace while it
 * works, so that after a throw its last stage still tells where that happened.
 */
import type { StoreRejection } from '../store/candidate.ts';
import type { SessionResult, SessionStatus } from './types.ts';

/** How far an apply has come. */
export interface ApplyTrace {
  stage:
    | 'entry'
    | 'preflight-store'
    | 'preflight-skills'
    | 'admission'
    | 'retire'
    | 'recovery'
    | 'commit-store'
    | 'commit-skills'
    | 'snapshot';
  /**
   * First the finding of the inspection, later overwritten by the status of the commit if it gets
   * that far.
   */
  store?: SessionStatus | 'changed';
  skills?: SessionStatus | 'changed';
  rejection?: StoreRejection;
}

export type ApplyPhase = 'models-apply' | 'background-apply';

const ISSUE_CODES = ['mcp-config-conflict', 'mcp-config-failed', 'mcp-runtime-missing', 'mcp-package-invalid'];

/** Only words of fixed lists: never a path, a serial, a key, an address or a secret. */
export function logManagedApplyDiagnostic(
  phase: ApplyPhase,
  trace: ApplyTrace,
  result: SessionResult | undefined,
  threw: boolean,
): void {
  // Codes outside the list are dropped without a trace. Without a plan this is undefined, which
  // `new Set` takes as empty, so `issues` is an array in either case.
  const codes = result?.plan?.issues.map(({ code }) => code).filter((code) => ISSUE_CODES.includes(code));
  const line = {
    phase,
    ...(threw ? { stage: 'catch', at: trace.stage } : { stage: trace.stage }),
    status: result?.status ?? null,
    planStatus: result?.plan?.status ?? null,
    issues: [...new Set(codes)],
    storeStatus: trace.store ?? null,
    skillStatus: trace.skills ?? null,
    storeRejection: trace.rejection,
  };
  console.warn(trace.stage === 'snapshot' ? '[intranet-snapshot]' : '[intranet-apply]', JSON.stringify(line));
}
