import { useEffect, useRef } from 'react';
import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import type { BackendSelfCheck } from '../../../shared/engine/diagnostics.ts';
import { BackendSelfCheckSummary } from '../../engine/index.ts';
import { ConfigHealth } from '../../health/index.ts';
import { joined, useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button } from '../../ui/index.ts';
import { hostOf } from '../connection/store.ts';
import { OutcomeBanner } from '../outcome.tsx';
import { Output } from '../output.tsx';
import { Piece } from '../piece.tsx';
import { useSettings } from '../settings-data.ts';
import type { Report } from './store.ts';

const REPORTS = [
  { name: 'doctor', label: 'settings.runDiagnosis', running: 'settings.runningDiagnosis' },
  { name: 'dump', label: 'settings.debugDump', running: 'settings.running' },
] as const;

interface DiagnosticsCardProps {
  /** Absent until it has been read. */
  connection?: PublicConnectionConfig;
  /** Undefined while it is being read. */
  selfCheck: BackendSelfCheck | null | undefined;
}

export function DiagnosticsCard({ connection, selfCheck }: DiagnosticsCardProps) {
  const { t } = useI18n();
  const { about, health } = useSettings();
  const reports = useStore(about);
  const card = useFocusWhenRequested();
  const mode = connection?.mode ?? 'local';
  // "No issues" would stand above those of the configuration.
  const isMerelyClear = selfCheck?.state === 'complete' && !selfCheck.issues.length && !selfCheck.environment?.length;
  // Its checker is optional: without it nothing was looked at, and nothing is amiss.
  const isUnchecked = selfCheck?.issues.length === 1 && selfCheck.issues[0]?.category === 'missing_helper';
  const hasFindings = useStore(health, ({ report }) => Boolean(report?.issues.length));
  // Only the one on this computer can be asked then, if there is one.
  const offered = mode !== 'remote' || reports.engineIsHere ? REPORTS : [];
  return (
    <Piece
      ref={card}
      id="backend-self-check"
      tabIndex={-1}
      title={t('settings.supportDiagnosisTitle')}
      end={offered.map(({ name, label, running }) => (
        <Button key={name} size="small" busy={reports[name].running} onClick={() => about.runReport(name)}>
          {t(reports[name].running ? running : label)}
        </Button>
      ))}
    >
      {mode === 'local' && !isUnchecked && !(isMerelyClear && hasFindings) && (
        <BackendSelfCheckSummary result={selfCheck} />
      )}
      {connection?.mode === 'remote' && (
        <Banner>
          {joined(
            t('remote.byAddress.reportsThere', { host: hostOf(connection) }),
            reports.engineIsHere && t('remote.byAddress.reportsHere'),
          )}
        </Banner>
      )}
      {offered.map(({ name, label }) => (
        <EngineReport key={name} label={t(label)} report={reports[name]} />
      ))}
      <ConfigHealth page={health} />
    </Piece>
  );
}

/** Comes into view when it is there: its button may stand at the lower edge. A look at the page later finds its top. */
function EngineReport({ label, report: { running = false, text, failure } }: { label: string; report: Report }) {
  const box = useRef<HTMLDivElement>(null);
  const wasRunning = useRef(running);
  useEffect(() => {
    if (wasRunning.current && !running) box.current?.scrollIntoView({ block: 'nearest' });
    wasRunning.current = running;
  }, [running]);
  if (!text) return <OutcomeBanner outcome={failure} />;
  return (
    <div ref={box}>
      <Output label={label} text={text} />
    </div>
  );
}

/** Whoever asked for the diagnostics gets them in view, and once more when the findings have made the card longer. */
function useFocusWhenRequested() {
  const { health, requested, openSeq } = useSettings();
  const card = useRef<HTMLElement>(null);
  const audited = useStore(health, ({ report, failure }) => Boolean(report || failure));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each request counts, also one like the last.
  useEffect(() => {
    if (requested !== 'backend-diagnostics') return;
    // After the dialog has placed its own first focus.
    const frame = requestAnimationFrame(() => {
      card.current?.scrollIntoView({ block: 'start' });
      if (!card.current?.contains(document.activeElement)) card.current?.focus({ preventScroll: true });
    });
    return () => cancelAnimationFrame(frame);
  }, [requested, openSeq, audited]);
  return card;
}
