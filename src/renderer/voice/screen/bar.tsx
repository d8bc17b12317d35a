/*
 * Shows what now has the microphone, its state, and the button that ends or cancels it. `VoiceBar`
 * picks a branch by `voice.mode` and fills the same `Bar` in each, so going from one mode to
 * another updates that `Bar` and doesn't mount a new one. Once the mode is 'none' the `Bar`
 * unmounts, and its cleanup hands the focus to the composer.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Button, Icon, type IconName } from '../../ui/index.ts';
import type { ChatVoice } from '../chat-voice.ts';

/** What has the microphone, how it stands, and the way to end it. */
export function VoiceBar({ voice }: { voice: ChatVoice }) {
  const { t } = useI18n();
  // All stores are read before the first return, since React needs the same hooks in each render,
  // whatever the mode.
  const mode = useStore(voice.mode);
  const talk = useStore(voice.handsFree.state);
  const { status, muted } = useStore(voice.calls.state);

  if (mode === 'none') return null;
  if (mode === 'call') {
    // Mute replaces 'listening' alone: a muted call that is ending still reads as 'ending'.
    const shown = muted && status === 'listening' ? 'muted' : status;
    return (
      <Bar voice={voice} icon="voice" label={t('voice.modes.gpt')} status={t(`voice.status.${shown}`)}>
        <Button
          size="small"
          kind="quiet"
          icon="mic"
          aria-pressed={muted}
          disabled={status === 'ending'}
          onClick={({ detail }) => {
            // A click made with the keyboard has a `detail` of 0, so the focus stays on the button
            // and a second press can unmute.
            voice.calls.toggleMute();
            if (detail > 0) voice.host().composer()?.focus(); // Whoever came with the mouse types on.
          }}
        >
          {t('voice.mute')}
        </Button>
        <Button size="small" kind="danger" onClick={voice.calls.stop}>
          {t('voice.hangUp')}
        </Button>
      </Bar>
    );
  }
  if (mode === 'hands-free') {
    const speaks = talk === 'speaking';
    const said = speaks
      ? 'chat.voiceChatSpeaking'
      : talk === 'thinking'
        ? 'voice.status.thinking'
        : 'voice.status.listening';
    return (
      <Bar voice={voice} icon={speaks ? 'sound' : 'mic'} label={t('chat.voiceChatActive')} status={t(said)}>
        <Button size="small" onClick={voice.handsFree.stop}>
          {t('chat.voiceChatStop')}
        </Button>
      </Bar>
    );
  }
  // Whatever mode is left and isn't 'recording' reads as transcribing.
  const said = mode === 'recording' ? 'chat.voiceRecording' : 'chat.voiceTranscribing';
  return (
    <Bar voice={voice} icon="mic" label={t('chat.voiceInput')} status={t(said)}>
      <Button size="small" kind="quiet" aria-keyshortcuts="Escape" onClick={voice.dictation.cancel}>
        {t('common.cancel')}
      </Button>
    </Bar>
  );
}

interface BarProps {
  voice: ChatVoice;
  icon: IconName;
  label: string;
  status: string;
  children: ReactNode;
}

function Bar({ voice, icon, label, status, children }: BarProps) {
  const bar = useRef<HTMLDivElement>(null);
  // It also goes by itself, and must not take the focus along.
  useLayoutEffect(() => {
    // A layout cleanup runs before the element leaves the document, so the focused button is still
    // found inside. After a passive effect the focus would already be lost.
    const own = bar.current;
    return () => {
      if (own?.contains(document.activeElement)) voice.host().composer()?.focus();
    };
  }, [voice]);
  return (
    // biome-ignore lint/a11y/useSemanticElements: it is no part of a form.
    <div ref={bar} className="voice-bar" role="group" aria-label={label}>
      <Icon name={icon} />
      <span className="fill" role="status">
        {status}
      </span>
      {children}
    </div>
  );
}
