/** Reads texts aloud: one at a time in the whole window. */
import type { SpeechFailure } from '../../../shared/voice/local-speech.ts';
import { t } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { say } from '../words.ts';
import { sanitizeTextForSpeech } from './sanitize.ts';

interface PlaybackOptions {
  profile?: string;
  onError?(text: string): void;
}

const playbacks = createLatest();
let stopAudio: (() => void) | undefined;

/** Not yet while the engine is still making the sound. */
export const isVoicePlaybackActive = () => stopAudio !== undefined;

/** Also of one that is still being prepared. */
export function stopVoicePlayback(): void {
  playbacks.forget();
  stopAudio?.();
}

/** True when it was heard to its end. A playback that was stopped or replaced reports nothing. */
export async function playSpeechText(text: string, { profile, onError }: PlaybackOptions = {}): Promise<boolean> {
  stopVoicePlayback();
  const isNewest = playbacks.begin();
  const fail = (words: string) => {
    if (isNewest()) onError?.(words);
    return false;
  };
  if (!window.ostrelAPI.supportsSpeechOutput) return fail(failureText({ error: 'unsupported' }));
  const words = sanitizeTextForSpeech(text);
  if (!words) return false;

  const speech = await window.ostrelAPI.speakText(words, profile).catch((): SpeechFailure => ({ error: 'failed' }));
  if (!isNewest()) return false;
  if ('error' in speech) return fail(failureText(speech));
  const outcome = await play(speech.dataUrl);
  return outcome === 'failed' ? fail(say('speech.unplayable')) : outcome === 'ended';
}

function play(address: string): Promise<'ended' | 'stopped' | 'failed'> {
  return new Promise((resolve) => {
    const audio = new Audio(address);
    const finish = (outcome: Parameters<typeof resolve>[0]) => {
      if (stopAudio === stop) stopAudio = undefined;
      resolve(outcome);
    };
    function stop(): void {
      audio.pause();
      audio.removeAttribute('src');
      finish('stopped');
    }
    stopAudio = stop;
    audio.onended = () => finish('ended');
    audio.onerror = () => finish('failed');
    audio.play().catch(() => finish('failed'));
  });
}

const failureText = ({ error, ...values }: SpeechFailure) =>
  error === 'unsupported' ? t('chat.voiceOutputUnsupported') : say(`speech.${error}`, values).trim();
