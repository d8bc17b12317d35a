/*
 * Creates one voice for a tab and binds the bar, the notice and the chooser to it, so that all
 * three show the same state.
 */
import { createChatVoice } from '../chat-voice.ts';
import type { VoiceHost } from '../host.ts';
import { VoiceBar } from './bar.tsx';
import { RealtimeVoiceModeChooser } from './mode-chooser.tsx';
import { VoiceNotice } from './notice.tsx';
import './voice.css';

export type LoadedVoice = ReturnType<typeof loadVoice>;

/** All of a tab's voice that waits for the first press. */
export function loadVoice(host: () => VoiceHost) {
  const voice = createChatVoice(host);
  return {
    voice,
    bar: <VoiceBar voice={voice} />,
    notice: <VoiceNotice voice={voice} />,
    // A function, because the closing action comes from whoever shows the chooser.
    chooser: (close: () => void) => <RealtimeVoiceModeChooser voice={voice} onChosen={close} />,
  };
}
