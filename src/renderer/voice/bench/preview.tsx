/*
 * Puts the bench panel on a page with a choice of voice, a tick for resuming and a log of the
 * rows. The bench owns the rows, while voice and resume are local state that reaches a call only
 * through `setup`. The panel hands that over at the click on the live button, so changing either
 * during a call affects the next one.
 */
import { useState } from 'react';
import type { LiveVoice } from '../../../shared/voice/live.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Check, Choice } from '../../ui/index.ts';
import { realtimeContext } from '../live/context.ts';
import { BenchPanel } from './panel.tsx';
import { useBench } from './use-bench.ts';

/** The test bench as a page of its own. It also shows what was said, and can carry that into the next call. */
export function RealtimeVoicePreview() {
  const { t } = useI18n();
  const bench = useBench();
  const rows = useStore(bench.state, (state) => state.rows);
  const [voice, setVoice] = useState<LiveVoice>('marin');
  const [resume, setResume] = useState(false);
  // Worked out anew on each render, so a call starts with the rows as they stand at the click.
  // Every row is passed with `localOnly` false, whatever it carried before. Without the tick the
  // history is empty.
  const history = resume
    ? realtimeContext(
        rows.map((row) => ({ ...row, localOnly: false })),
        false,
      )
    : [];
  const voices = (['marin', 'cedar'] as const).map((value) => ({ value, label: t(`voice.modes.${value}`) }));
  return (
    <main className="voice-preview">
      <BenchPanel bench={bench} setup={{ voice, history }} />
      <div className="ends">
        <Choice label={t('voice.modes.voice')} value={voice} onChange={setVoice} options={voices} />
        {/* biome-ignore lint/a11y/noLabelWithoutControl: the check is one. */}
        <label className="tick">
          <Check checked={resume} onChange={setResume} />
          {t('voice.bench.resume')}
        </label>
      </div>
      <div role="log">
        {rows.map(({ id, role, content, error, interrupted }) => (
          <p key={id} className={role === 'user' ? 'soft' : undefined}>
            {error ?? content} {interrupted && `(${t('chat.voicePlayback.interrupted')})`}
          </p>
        ))}
      </div>
    </main>
  );
}
