import { createStore } from '../../store.ts';
import { mayTakeFocusLater } from '../../ui/index.ts';
import { raise } from '../../window-events.ts';
import { openMicrophone, stopTracks } from '../audio/microphone.ts';
import {
  localSpeechRefusal,
  recognitionFailureText,
  toWavPayload,
  transcribeVoicePayload,
} from '../audio/recognition.ts';
import { type Recording, startRecording } from '../audio/recording.ts';
import type { VoiceHost } from '../host.ts';
import { say } from '../words.ts';
import { captureDraft } from './draft.ts';

/** Ends by itself: somebody has forgotten it. */
const LONGEST_MS = 1_800_000;
const STILL_HEARD_MS = 60_000;

interface Take {
  write(result: string): boolean;
  /** Whoever types elsewhere by its end keeps the focus. */
  mayTakeFocus(): boolean;
  /** Whether its words stand in the draft, once that is settled. */
  written: PromiseWithResolvers<boolean>;
  microphone?: MediaStream;
  recording?: Recording;
  timer?: ReturnType<typeof setTimeout>;
  ticker?: ReturnType<typeof setInterval>;
}

/** Records once, recognises once, and writes one text into the draft. */
export function createDictation(host: () => VoiceHost, onError: (text: string, holdsWords?: boolean) => void) {
  const state = createStore<'none' | 'recording' | 'transcribing'>('none');
  let take: Take | undefined;

  async function start(): Promise<void> {
    const own: Take = {
      write: captureDraft(host().draft),
      mayTakeFocus: mayTakeFocusLater(),
      written: Promise.withResolvers(),
    };
    take = own;
    const refusal = await localSpeechRefusal();
    if (take !== own) return;
    if (refusal) return fail(refusal);
    own.microphone = await openMicrophone().catch(() => undefined); // told below
    if (take !== own) return stopTracks(own.microphone);
    if (!own.microphone) return fail(say('call.microphoneUnusable'));
    own.recording = startRecording(own.microphone);
    if (!own.recording) return fail(say('local.noRecorder'));
    own.timer = setTimeout(finish, LONGEST_MS);
    own.ticker = setInterval(() => raise('voice:heard'), STILL_HEARD_MS);
    own.microphone.getAudioTracks()[0]?.addEventListener('ended', finish); // unplugged: what was said still counts
    window.addEventListener('keydown', dropOnEscape);
    host().holdPage(own.written.promise);
    state.set('recording');
  }

  function finish(): void {
    if (state.get() === 'none')
      cancel(); // a start that still waits
    else if (take && state.get() === 'recording') void transcribe(take);
  }

  /** For a message that takes the words along. False when they aren't in the draft, which the user knows. */
  function finishForMessage(): Promise<boolean> | undefined {
    finish();
    return take?.written.promise;
  }

  async function transcribe(own: Take): Promise<void> {
    state.set('transcribing');
    try {
      const recorded = await own.recording?.finish();
      stopTracks(own.microphone);
      const text = recorded && (await transcribeVoicePayload(await toWavPayload(recorded), host().account.profile));
      if (take !== own) return;
      const isWritten = text ? own.write(text) : false;
      own.written.resolve(isWritten);
      cancel();
      if (!text) onError(say('dictation.nothingHeard'));
      else if (!isWritten) onError(say('dictation.notInserted', { text }), true);
      if (own.mayTakeFocus()) host().composer()?.focus();
    } catch (error) {
      if (take === own) fail(recognitionFailureText(error));
    }
  }

  function cancel(): void {
    clearTimeout(take?.timer);
    clearInterval(take?.ticker);
    take?.recording?.discard();
    stopTracks(take?.microphone);
    take?.written.resolve(false);
    take = undefined;
    window.removeEventListener('keydown', dropOnEscape);
    state.set('none');
  }

  function fail(text: string): void {
    cancel();
    onError(text);
  }

  function dropOnEscape(event: KeyboardEvent): void {
    // A menu or an input method that took the key keeps it, and in another chat it isn't meant for this one.
    if (event.key === 'Escape' && !event.defaultPrevented && !event.isComposing && host().visible) cancel();
  }

  return { state, start, finish, finishForMessage, cancel };
}
