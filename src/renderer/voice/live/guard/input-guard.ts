/*
 * Lets only approved speech from the microphone into the call. The worklet posts each finished
 * utterance, which queues here with the dialogue of that moment; one loop asks for a verdict at a
 * time and schedules approved audio on the outgoing stream. A generation number, raised by every
 * setActive, ties captures and verdicts to the current stretch of activity, so whatever belongs to
 * an earlier one is ignored. Once the guard is over it can't be made active again.
 */
import { LIVE_RATE, type LiveGuardDecision } from '../../../../shared/voice/live.ts';
import { whileBusy } from '../../../../shared/while-busy.ts';
import { closeContext, stopTracks } from '../../audio/microphone.ts';
import { say } from '../../words.ts';
import liveGuardCapture from './capture.worklet.ts?worker&url';
import type { Cut } from './segmenter.ts';

/** A slow judge drops speech, rather than making the call lag more and more. */
const MOST_WAITING = 3;
const MOST_AHEAD_SECONDS = 35;
const REPLAY_LEAD_SECONDS = 0.02;
const REPLAY_GAP_SECONDS = 0.12;

export interface GuardDeps {
  review(pcm: ArrayBuffer, context: string): Promise<LiveGuardDecision>;
  /** What was said lately. */
  dialogue(): string;
  warn(text: string): void;
}

export interface LiveInputGuard {
  /** Carries the approved utterances, unchanged, and nothing else. */
  stream: MediaStream;
  /** Drops all that is captured, waiting or being replayed. The guard starts inactive. */
  setActive(active: boolean): void;
  close(): void;
}

/** Stands between the microphone and a call. From here on the microphone is the guard's, also when this fails. */
export async function createLiveInputGuard(microphone: MediaStream, deps: GuardDeps): Promise<LiveInputGuard> {
  let context: AudioContext | undefined;
  try {
    context = new AudioContext({ sampleRate: LIVE_RATE });
    await context.audioWorklet.addModule(liveGuardCapture);
    await context.resume();
    return guardIn(context, microphone, deps);
  } catch (error) {
    stopTracks(microphone);
    closeContext(context);
    throw error;
  }
}

function guardIn(
  context: AudioContext,
  microphone: MediaStream,
  { review, dialogue, warn }: GuardDeps,
): LiveInputGuard {
  const capture = new AudioWorkletNode(context, 'quorvel-live-guard', {
    channelCount: 1,
    channelCountMode: 'explicit',
  });
  const uplink = context.createMediaStreamDestination();
  context.createMediaStreamSource(microphone).connect(capture).connect(uplink);
  const waiting: { pcm: ArrayBuffer; said: string }[] = [];
  const replays = new Set<AudioBufferSourceNode>();
  let generation = 0;
  /** Closed, or its budget is spent. */
  let over = false;
  let reviewing = false;
  let cursor = 0;

  function setActive(active: boolean): void {
    generation += 1;
    waiting.length = 0;
    cursor = 0;
    // Stopping also cancels replays scheduled for later, and the cursor at 0 lets the next one
    // start without waiting for their slots.
    for (const replay of replays) replay.stop();
    replays.clear();
    capture.port.postMessage({ active: active && !over, generation });
  }

  capture.port.onmessage = ({ data }: MessageEvent<Cut & { generation: number }>) => {
    if (data.generation !== generation) return;
    if ('overflow' in data) return warn(say('guard.overflow'));
    // The utterance under review has already left the list, so three more can wait behind it.
    // Approved audio scheduled more than 35 seconds ahead also turns new speech away.
    if (waiting.length >= MOST_WAITING || cursor - context.currentTime > MOST_AHEAD_SECONDS)
      return warn(say('guard.behind'));
    waiting.push({ pcm: data.pcm, said: dialogue() });
    if (!reviewing) void whileBusy(markReviewing, reviewInOrder);
  };

  function markReviewing(busy: boolean): void {
    reviewing = busy;
  }

  async function reviewInOrder(): Promise<void> {
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      const asked = generation;
      const decision = await review(next.pcm, next.said).catch(() => 'unavailable' as const); // told below
      // The guard may have been switched while the verdict was out. The loop goes on all the same,
      // since the list may already hold utterances of the new generation.
      if (asked !== generation || decision === 'background') continue;
      if (decision === 'limit') end();
      if (decision === 'allow') replay(next.pcm);
      else warn(say(`guard.${decision}`));
    }
  }

  function replay(pcm: ArrayBuffer): void {
    const samples = Float32Array.from(new Int16Array(pcm), (sample) => sample / 32768);
    const buffer = context.createBuffer(1, samples.length, context.sampleRate);
    buffer.copyToChannel(samples, 0);
    const source = new AudioBufferSourceNode(context, { buffer });
    // With the clock at 10 and nothing scheduled, a 2-second utterance starts at 10.02 and moves
    // the cursor to 12.14, where the next one starts at the earliest.
    const start = Math.max(cursor, context.currentTime + REPLAY_LEAD_SECONDS);
    cursor = start + buffer.duration + REPLAY_GAP_SECONDS;
    source.onended = () => replays.delete(source);
    source.connect(uplink);
    source.start(start);
    replays.add(source);
  }

  function end(): void {
    over = true;
    setActive(false);
  }

  return {
    stream: uplink.stream,
    setActive,
    close() {
      // Goes first: a verdict that arrives later then finds another generation and doesn't touch
      // the closed context.
      end();
      capture.port.close();
      stopTracks(microphone);
      stopTracks(uplink.stream);
      closeContext(context);
    },
  };
}
