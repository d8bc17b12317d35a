/*
 * Opens the WebRTC connection of a call and leaves what the events mean to the protocol passed in.
 * Setting up runs from microphone to offer, gathering, exchange and answer, with the microphone
 * left out of that path when the protocol withholds it. The steps share a closed flag that is
 * checked after waits; once it is set, late events and errors have no effect. One deadline timer
 * serves first the gathering and then the service's confirmation.
 */
import type { voiceEn } from '../../../../shared/i18n/en/voice.ts';
import type { Values } from '../../../../shared/i18n/index.ts';
import { isRecord, jsonOf } from '../../../../shared/record.ts';
import { isMicrophoneRefusal, stopTracks } from '../../audio/microphone.ts';
import { say } from '../../words.ts';
import type { CallEvent, Line, LivePeerOptions, Protocol } from './protocol.ts';

const GATHERING_MS = 8000;
const SET_UP_MS = 15_000;
const GRACE_MS = 5000;

type Timer = ReturnType<typeof setTimeout>;

/** The audio connection of one call, with its channel for events. It plays nothing itself, and is silent once closed. */
export function startPeer<Spoken extends Protocol>(options: LivePeerOptions, speak: (line: Line) => Spoken) {
  const connection = new RTCPeerConnection();
  const channel = connection.createDataChannel('oai-events');
  const gathered = Promise.withResolvers<void>();
  let input: MediaStream | undefined;
  let closed = false;
  let deadline: Timer | undefined;
  let grace: Timer | undefined;

  const protocol = speak({
    send: (event) => channel.send(JSON.stringify(event)),
    fail,
    close,
    confirm: () => clearTimeout(deadline),
    connectMic,
  });
  // The offer needs an audio section although no microphone is there yet; replaceTrack can fill
  // this sender later without a new offer.
  const sender = protocol.withholdsMicrophone
    ? connection.addTransceiver('audio', { direction: 'sendrecv' }).sender
    : undefined;

  function releaseInput(): void {
    stopTracks(input);
    input = undefined;
  }

  function close(): void {
    closed = true;
    // Wakes a set-up that still waits for gathering; it then sees the closed flag and returns.
    gathered.resolve();
    clearTimeout(deadline);
    clearTimeout(grace);
    connection.close();
    releaseInput();
  }

  function fail(reason: keyof typeof voiceEn.call, values?: Values): void {
    if (closed) return;
    // Closed before the report, so a second failure caused by the closing itself is ignored and
    // only the first reason is told.
    close();
    options.onFailure(say(`call.${reason}`, values));
  }

  async function connectMic(): Promise<void> {
    const stream = await options.getInput();
    // The microphone can open after the call is over. releaseInput has already run by then, so the
    // stream is stopped here.
    if (closed) return stopTracks(stream);
    input = stream;
    if (sender) await sender.replaceTrack(stream.getAudioTracks()[0] ?? null);
    else for (const track of stream.getAudioTracks()) connection.addTrack(track, stream);
  }

  async function setUp(): Promise<void> {
    if (!sender) await connectMic();
    if (closed) return;
    await connection.setLocalDescription();
    // A gathering that is already complete fires no further change, so waiting for one would run
    // into the deadline.
    if (protocol.gathersFirst && connection.iceGatheringState !== 'complete') {
      deadline = setTimeout(() => fail('noNetwork'), GATHERING_MS);
      await gathered.promise;
      clearTimeout(deadline);
    }
    if (closed) return;
    const reply = await options.exchange(connection.localDescription?.sdp ?? '');
    if (closed) return;
    if ('error' in reply) return fail(reply.error, { status: reply.status });
    const { unconfirmed } = protocol;
    // Set before the answer is applied, because the confirmation that clears it can follow as soon
    // as the channel opens.
    if (unconfirmed) deadline = setTimeout(() => fail(unconfirmed), SET_UP_MS);
    await connection.setRemoteDescription({ type: 'answer', sdp: reply.answer });
  }

  connection.onicegatheringstatechange = () => connection.iceGatheringState === 'complete' && gathered.resolve();
  connection.onconnectionstatechange = () => {
    const state = connection.connectionState;
    if (state === 'connected') {
      clearTimeout(grace);
      // Without this the next disconnect would find the old timer and start no new grace period.
      grace = undefined;
    } else if (state === 'disconnected' && protocol.isPatient()) grace ??= setTimeout(() => fail('lost'), GRACE_MS);
    else if (state === 'disconnected' || state === 'failed') fail('lost');
  };
  connection.ontrack = ({ streams, track }) => closed || options.onStream(streams[0] ?? new MediaStream([track]));
  channel.onopen = () => closed || protocol.opened?.();
  channel.onclose = () => closed || protocol.channelClosed?.();
  channel.onmessage = ({ data }) => {
    const event = eventOf(data);
    if (event && !closed) protocol.receive(event);
  };
  setUp().catch((error) => fail(isMicrophoneRefusal(error) ? 'microphoneUnusable' : 'noConnection'));

  return { protocol, close, releaseInput, isClosed: () => closed };
}

/** Nothing for a bad message, which doesn't end a call. */
function eventOf(data: unknown): CallEvent | undefined {
  const event = jsonOf(data);
  return isRecord(event) && typeof event.type === 'string' ? (event as CallEvent) : undefined;
}
