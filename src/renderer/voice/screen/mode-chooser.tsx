/*
 * Offers the two kinds of voice conversation and starts the one chosen. The local one starts at
 * once, while the other first swaps the list for `CallForm`, whose choices go to
 * `voice.startCall`. Both call `onChosen` before they start anything. What can't be had now is
 * disabled, and the note under its name changes to tell of a lasting lack or a save in progress.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useArtifactDistribution } from '../../settings/index.ts';
import { useStore } from '../../store.ts';
import { Icon, moveFocus, walkWithArrows } from '../../ui/index.ts';
import type { ChatVoice } from '../chat-voice.ts';
import { realtimeContext } from '../live/context.ts';
import { CallForm } from './call-form.tsx';
import { useEligibility } from './use-eligibility.ts';

/** The two ways to hold a conversation by voice. Where one can't be had, it says why. */
export function RealtimeVoiceModeChooser({ voice, onChosen }: { voice: ChatVoice; onChosen(): void }) {
  const { t } = useI18n();
  const { account, chat } = voice.host();
  // 'first' and 'back' show the same list; 'back' also records that the user came from the form.
  const [view, setView] = useState<'first' | 'call' | 'back'>('first');
  // Undefined until the answer is there. Only a plain false disables the option, so it can be
  // pressed meanwhile.
  const eligible = useEligibility(account);
  const lack = useArtifactDistribution() === 'offline' ? 'voice.modes.onlineOnly' : 'voice.modes.needsAccount';
  const blocked = useStore(voice.mode) !== 'none';
  const saving = useStore(voice.calls.state, ({ saveState }) => saveState !== 'idle');
  const localAllowed = window.ostrelAPI.supportsSpeechOutput;
  const gptOption = useRef<HTMLButtonElement>(null);
  // Coming back removes the form's focused button, so the focus goes to the option that opened it.
  // On the first showing it is left alone.
  useLayoutEffect(() => {
    if (view === 'back') moveFocus(gptOption.current);
  }, [view]);

  if (view === 'call') {
    // Only rows without a `kind` that weren't spoken count. The form offers to include text only
    // if these yield some context.
    const written = chat().rows.filter((row) => !row.kind && !row.spoken);
    return (
      <CallForm
        blocked={blocked || saving}
        hasChatText={realtimeContext(written, true).length > 0}
        onBack={() => setView('back')}
        onCall={(choices) => {
          onChosen();
          voice.startCall(choices);
        }}
      />
    );
  }
  // Ineligibility outranks a running save: with both, the note names the lack, since waiting
  // wouldn't help.
  const gptNote = eligible === false ? lack : saving ? 'voice.modes.saving' : 'voice.modes.gptNote';
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only moves the focus between its buttons.
    <div className="options" onKeyDown={walkWithArrows}>
      <button
        type="button"
        className="row"
        disabled={blocked || !localAllowed}
        onClick={() => {
          onChosen();
          voice.startHandsFree();
        }}
      >
        <Icon name="laptop" />
        <span className="fill">
          {t('voice.modes.local')}
          <span className="note soft">{t(localAllowed ? 'voice.modes.localNote' : 'chat.voiceOutputUnsupported')}</span>
        </span>
      </button>
      <button
        ref={gptOption}
        type="button"
        className="row"
        disabled={blocked || saving || eligible === false}
        onClick={() => setView('call')}
      >
        <Icon name="voice" />
        <span className="fill">
          {t('voice.modes.gpt')}
          <span className="note soft">{t(gptNote)}</span>
        </span>
        <Icon name="next" />
      </button>
    </div>
  );
}
