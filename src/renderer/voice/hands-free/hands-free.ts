import { concatWav } from '../../../shared/voice/wav.ts';
import { t } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { raise } from '../../window-events.ts';
import {
  localSpeechRefusal,
  recognitionFailureText,
  toWavPayload,
  transcribeVoicePayload,
  type VoicePayload,
} from '../audio/recognition.ts';
import { captureDraft } from '../dictation/draft.ts';
import type { VoiceHost } from '../host.ts';
import { isVoicePlaybackActive, playSpeechText, stopVoicePlayback } from '../speech/playback.ts';
import { say } from '../words.ts';
import { createSegmentCoalescer } from './coalescer.ts';
import { createVoiceConversation } from './conversation.ts';
import { monitorSpeechDuringPlayback } from './monitor.ts';
import { isVoiceStopCommand, joinTranscript } from './phrases.ts';
import { createVoiceTurn } from './reply-wait.ts';

/** Talk without hands, on this machine alone: what is said becomes a message, and the reply is read aloud. */
export function createHandsFree(host: () => VoiceHost, onError: (text: string) => void) {
  /** What was begun before the last start or stop is dropped when it comes. */
  const starts = createLatest();
  let stopListening: (() => void) | undefined;
  /** What one user said is never written where another works. */
  const users = createLatest();
  /** How much was said that neither was sent nor stands in the draft. */
  let loose = 0;

  const conversation = createVoiceConversation({
    send,
    speak: (reply) => playSpeechText(reply, { profile: host().account.profile, onError }),
    stopSpeaking: stopVoicePlayback,
    onStopPhrase: invalidate,
  });
  const turn = createVoiceTurn(() => host().chat(), conversation.speakReply);

  /** What can't be sent goes into the draft; whoever types elsewhere goes on there. */
  async function send(text: string, saidAt: number): Promise<string | null> {
    const { refusal, submitSpoken, draft } = host();
    const sent = refusal === undefined ? submitSpoken(text, saidAt) : undefined;
    onError(sent ? '' : say('local.keptInDraft', { reason: refusal ?? say('local.sendFailed') }));
    if (!sent) {
      captureDraft(draft)(text);
      return null;
    }
    return turn.awaitReply(sent).catch(() => {
      onError(say('local.sendFailed')); // its row stands in the chat
      return null;
    });
  }

  async function start(): Promise<void> {
    if (!window.ostrelAPI.supportsSpeechOutput) return onError(t('chat.voiceOutputUnsupported'));
    const isCurrent = starts.begin();
    const refusal = await localSpeechRefusal();
    if (!isCurrent()) return;
    if (refusal) return onError(refusal);
    conversation.start();
    stopListening = listen(isCurrent);
  }

  function listen(isCurrent: () => boolean): () => void {
    const isOurs = users.join();
    const report = (failure: unknown) => void (isOurs() && onError(recognitionFailureText(failure)));
    /** Settles once what is being said has been sent, or stands in the draft. */
    let heard: PromiseWithResolvers<void> | undefined;
    /** When the last utterance began. */
    let saidAt = 0;
    // Two lines, so that utterances and batches keep the order in which they were spoken.
    let converting = Promise.resolve();
    let recognising = Promise.resolve();
    const batches = createSegmentCoalescer<VoicePayload>((batch) => {
      const own = heard;
      const begun = saidAt;
      heard = undefined;
      recognising = recognising
        .then(() => recognise(batch, begun, isCurrent, isOurs))
        .catch(report)
        .then(own?.resolve);
    });
    const stopMonitor = monitorSpeechDuringPlayback({
      isPlaying: isVoicePlaybackActive,
      onSpeech() {
        raise('voice:heard');
        saidAt = performance.now();
        if (!heard) {
          heard = Promise.withResolvers();
          host().holdPage(heard.promise);
          loose += 1;
          void heard.promise.then(() => {
            loose -= 1;
          });
        }
        batches.hold();
        conversation.notifyBargeIn();
      },
      onUtterance(recorded) {
        converting = converting
          .then(async () => {
            const recording = await recorded;
            return recording ? toWavPayload(recording) : undefined;
          })
          .catch(report)
          .then(batches.push);
      },
      onFailure() {
        stop();
        onError(say('call.microphoneUnusable'));
      },
    });
    return () => {
      stopMonitor();
      void converting.then(batches.flush);
    };
  }

  /** Those in WAV are heard as one, which lets the recogniser see across the pauses. */
  async function recognise(
    batch: VoicePayload[],
    saidAt: number,
    isCurrent: () => boolean,
    isOurs: () => boolean,
  ): Promise<void> {
    const { wav = [], other = [] } = Object.groupBy(batch, ({ mimeType }) =>
      mimeType === 'audio/wav' ? 'wav' : 'other',
    );
    const joined = wav.length > 0 ? [{ bytes: concatWav(wav.map(({ bytes }) => bytes)), mimeType: 'audio/wav' }] : [];
    const texts: string[] = [];
    for (const payload of [...joined, ...other]) {
      if (isOurs()) texts.push(await transcribeVoicePayload(payload, host().account.profile));
    }
    const text = joinTranscript(texts);
    if (isCurrent()) void conversation.submitUtterance(text, saidAt);
    else if (isOurs() && text && !isVoiceStopCommand(text)) captureDraft(host().draft)(text); // nobody waits for a reply
  }

  function stop(): void {
    starts.forget();
    stopListening?.();
    stopListening = undefined;
    conversation.stop();
    turn.cancelPendingTurn();
  }

  /** The user has said so, who talks to somebody else by now; or the chat is another user's, or gone. */
  function invalidate(): void {
    users.forget();
    stop();
  }

  return {
    state: conversation.state,
    start,
    /** What was said until now and isn't sent yet comes into the draft. */
    stop,
    invalidate,
    hasHeard: () => loose > 0,
    follow: turn.follow,
  };
}
