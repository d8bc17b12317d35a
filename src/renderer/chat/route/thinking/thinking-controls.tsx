import { memo, useCallback } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { IconButton } from '../../../ui/index.ts';
import { useReading } from '../../../use-reading.ts';
import { ReasoningEffortPicker } from './reasoning-effort-picker.tsx';
import { useReasoningEffort } from './settings.ts';

interface ThinkingControlsProps {
  profile: string;
  model: string;
  active: boolean;
  /** Kept by the page, whose commands switch it too. */
  fastMode: boolean;
  onFastMode(fast: boolean): Promise<void>;
}

/** The toolbar's two settings of the profile: reasoning effort and fast mode. */
export const ThinkingControls = memo(function ThinkingControls({
  profile,
  model,
  active,
  fastMode,
  onFastMode,
}: ThinkingControlsProps) {
  const { t } = useI18n();
  const { reasoningEffort, setReasoningEffort } = useReasoningEffort(profile, active);
  const { value: overriddenBy } = useReading(
    useCallback(async () => (model ? window.ostrelAPI.getReasoningOverride(model, profile) : null), [model, profile]),
    { staysMeanwhile: false },
  );
  return (
    <>
      <ReasoningEffortPicker
        value={reasoningEffort}
        onChange={setReasoningEffort}
        overriddenBy={overriddenBy ?? undefined}
      />
      <IconButton
        icon="bolt"
        label={t(fastMode ? 'chat.fastModeOn' : 'chat.fastMode')}
        hint={t(fastMode ? 'chat.fastModeActive' : 'chat.fastModeInactive')}
        aria-pressed={fastMode}
        // When it isn't saved the button goes back, which says enough.
        onClick={() => onFastMode(!fastMode).catch(() => {})}
      />
    </>
  );
});
