/*
 * Shows a single hang-up button while a call is active and otherwise one start button for each
 * mode, then the error, the report and the recording of the bench's state. The component keeps no
 * state of its own: it reads `bench.state` through `useStore`, and a click goes back as
 * `bench.start` or `bench.stop`. Only the live mode is started with `setup`. Report lines pass
 * through a `Set` since each line is also its React key, so a repeated line shows once.
 */
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Badge, Banner, Button } from '../../ui/index.ts';
import type { Bench, BenchMode, BenchSetup } from './call.ts';
import './bench.css';

/**
 * Buttons appear in this order, and each string also ends a translation key, so a new mode needs
 * its text under `voice.bench.modes`.
 */
const MODES: BenchMode[] = ['microphone-test', 'live', 'virtual'];

/** The bench's buttons, and what its last call reported. */
export function BenchPanel({ bench, blocked, setup }: { bench: Bench; blocked?: boolean; setup?: BenchSetup }) {
  const { t } = useI18n();
  const { active, status, error, report, recording } = useStore(bench.state);
  return (
    <div className="voice-bench">
      <div className="ends">
        <strong>{t('voice.bench.title')}</strong>
        <Badge>{t('voice.bench.tag')}</Badge>
      </div>
      <p className="note soft">{t('voice.bench.note')}</p>
      <p role="status">{t(`voice.status.${status}`)}</p>
      <div className="ends">
        {active ? (
          <Button kind="danger" onClick={bench.stop}>
            {t('voice.hangUp')}
          </Button>
        ) : (
          MODES.map((mode) => (
            <Button
              key={mode}
              disabled={blocked}
              onClick={() => bench.start(mode, mode === 'live' ? setup : undefined)}
            >
              {t(`voice.bench.modes.${mode}`)}
            </Button>
          ))
        )}
      </div>
      {error && <Banner tone="bad">{error}</Banner>}
      {report.length > 0 && (
        <ol>
          {[...new Set(report)].map((line) => (
            <li key={line}>{line}</li>
          ))}
        </ol>
      )}
      {recording && (
        <figure>
          <figcaption className="note soft">{t('voice.bench.recording')}</figcaption>
          {/* biome-ignore lint/a11y/useMediaCaption: it is there to be judged by ear. */}
          <audio controls src={recording} />
        </figure>
      )}
    </div>
  );
}
