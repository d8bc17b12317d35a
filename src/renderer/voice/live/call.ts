/*
 * Runs one live voice call: checks first, then the peer connection, then a ticking transcript
 * until the hang-up. Events from the peer go to the work session and the transcript, whose rows
 * pass on to the keeper. `current` is the shared switch: it turns false once, in `stop`, after
 * which late events and warnings are dropped. The call's clock starts when the context is ready,
 * and until then the elapsed time counts as 0.
 */
import type {
  HandoffStage,
  HistoryLine,
  LivePlaybackMetrics,
  LiveSetup,
  OfferReply,
  VoiceAccount,
} from '../../../shared/voice/live.ts';
import { raise } from '../../window-events.ts';
import type { VoiceHost } from '../host.ts';
import { say } from '../words.ts';
import type { GuardDeps } from './guard/input-guard.ts';
import { createCallInput } from './input.ts';
import { type LivePeer, startLivePeer } from './peer/live-peer.ts';
import type { CallEvent } from './peer/protocol.ts';
import { createPlaybackMonitor } from './playback-monitor.ts';
import { createTranscriptKeeper, type SaveState, type TranscriptKeeper } from './transcript/keeper.ts';
import { createLiveTranscript } from './transcript/live-transcript.ts';
import type { SpokenRows } from './transcript/rows.ts';
import { createLiveWorkSession, note } from './work/work-session.ts';

const TICK_MS = 45;
/** For a last sentence at the limit, and for the last event at a hang-up. */
const FAREWELL_MS = 5000;

export interface CallState {
  active: boolean;
  status: 'connecting' | 'listening' | 'speaking' | 'ending';
  muted: boolean;
  saveState: SaveState;
}

interface CallDeps {
  host(): VoiceHost;
  account: VoiceAccount;
  setup: LiveSetup;
  /** Each utterance is judged before the call hears it. */
  verified: boolean;
  change(state: Partial<CallState>): void;
  onError(text: string): void;
}

export type LiveCall = ReturnType<typeof startLiveCall>;

/** One call, from its checks to its hang-up. Whatever ends it goes through `stop`. */
export function startLiveCall({ host, account, setup, verified, change, onError }: CallDeps) {
  const bridge = window.quorvelRealtimeVoice;
  const speaker = new Audio();
  const input = createCallInput(() => fail(say('call.microphoneUnusable')));
  // Replaced when the context is ready, so the callbacks below read the variable at each call
  // instead of holding on to one transcript.
  let transcript = createLiveTranscript();
  const monitor = createPlaybackMonitor((from, to) => transcript.played(from, to));
  let current = true;
  let ending = false;
  let keeper: TranscriptKeeper | undefined;
  let guardToken: string | null | undefined;
  let peer: LivePeer | undefined;
  let release: ((metrics: LivePlaybackMetrics) => void) | undefined;
  let trace: ((stage: HandoffStage) => void) | undefined;
  let startedAt: number | undefined;
  let ticker: ReturnType<typeof setInterval> | undefined;

  const elapsed = () => (startedAt === undefined ? 0 : performance.now() - startedAt);
  const warn = (text: string) => void (current && onError(text));
  const send = (event: CallEvent) => void (current && peer?.send(event));
  const work = createLiveWorkSession({
    read: () => host().chat(),
    submit(text, turn) {
      // Only `undefined` lets the task through; a refusal without words still blocks it and points
      // to the chat.
      const { refusal, submitVoice } = host();
      return refusal === undefined
        ? submitVoice(text, turn)
        : say('work.refused', { reason: refusal || say('work.seeChat') });
    },
    send,
    onFailure: warn,
    onLimit: finishAtLimit,
    trace: (stage) => trace?.(stage),
  });

  // The warning comes first, because `warn` is silent once `stop` has cleared `current`.
  function fail(text: string): void {
    warn(text);
    stop();
  }

  /** Nothing is dialled, and no microphone opened, before all of these have passed. Answers why not. */
  async function prepare() {
    if ((await bridge.status(account)) !== 'ready') return 'noAccount';
    const writer =
      current &&
      (await host()
        .prepareVoiceHistory()
        .catch(() => undefined)); // told below
    if (!writer || !current) return 'noHistory';
    if (!writer.supportsTurnAmendments) return 'noCorrections';
    keeper = createTranscriptKeeper({
      host,
      writer,
      preview: () => transcript.preview(),
      onState: (saveState) => change({ saveState }),
    });
    if (verified) {
      if (!bridge.audioGuard) return 'noGuard';
      guardToken = await bridge.audioGuard.begin(account);
      // If the call ended while the guard was being asked, `stop` ran before there was a token, so
      // the token is given back here.
      if (!current) endGuard();
      // `stop` clears `current`, so the refusal returned below reaches a silent `fail` and no
      // message appears.
      if (!guardToken) stop(); // The user declined, and knows it.
    }
    // A hang-up during this request can still return undefined, which is why `current` is checked
    // again before dialling.
    return current && (await bridge.requestMicrophone(account)) ? undefined : 'noPermission';
  }

  function dial(): void {
    peer = startLivePeer({
      getInput: () => input.open(setup.guardNoise, judge()),
      exchange,
      onContextReady,
      onStream(stream) {
        if (!current) return;
        speaker.srcObject = stream;
        speaker.play().then(
          () => void (current && monitor.listen(stream)),
          () => fail(say('call.unplayable')),
        );
      },
      onEvent(event) {
        if (!current) return;
        raise('voice:heard');
        work.event(event);
        keeper?.show(transcript.accept(event, elapsed()));
      },
      onDelegationConfigError() {
        trace?.('config-rejected');
        warn(say('work.configRejected'));
        send(note('thinking', say('work.configRejectedNote')));
      },
      onWarning: warn,
      onFailure: fail,
      onEnd: stop,
    });
  }

  function judge(): GuardDeps | undefined {
    const [guard, token] = [bridge.audioGuard, guardToken];
    if (!guard || !token) return undefined;
    // A function, so that the transcript is read when the guard asks for the dialogue, not when
    // the input is opened.
    const dialogue = () => dialogueOf(setup.history, transcript.preview());
    return { review: (pcm, context) => guard.review(account, token, pcm, context), dialogue, warn };
  }

  async function exchange(offer: string): Promise<OfferReply> {
    // The reply arrives in a callback, so the promise is resolved from there. What closes the call
    // is kept in `release` without waiting for that reply, so that `stop` can use it in the
    // meantime.
    const { promise, resolve } = Promise.withResolvers<OfferReply>();
    let answered = false;
    release = bridge.openOutputCall(
      offer,
      account,
      setup,
      (reply) => {
        answered = 'answer' in reply;
        if (answered) trace?.('chat-bound');
        resolve(reply);
      },
      monitor.addReference,
      monitor.loseReference,
      (reason) => {
        // Without an answer the peer is about to say why.
        if (reason === 'root-invalidated') fail(say('call.rootChanged'));
        else if (answered) stop();
      },
      (report) => {
        trace = report;
      },
    );
    return promise;
  }

  function onContextReady(): void {
    if (!current) return;
    // Set before the first tick, since `elapsed` measures from here. It also tells `stop` that a
    // session was running, which then gets time to close.
    startedAt = performance.now();
    transcript = createLiveTranscript(); // Its rows are dated from the service's zero, not from the dialling.
    input.markReady();
    change({ status: 'listening' });
    ticker = setInterval(() => {
      const audible = monitor.tick(elapsed());
      if (!ending) change({ status: audible ? 'speaking' : 'listening' });
      keeper?.show(transcript.advance(elapsed()));
    }, TICK_MS);
  }

  function mute(muted: boolean): void {
    if (ending || !current) return;
    input.mute(muted);
    change({ muted });
  }

  function finishAtLimit(): void {
    // Muting must precede the flag, as `mute` does nothing once `ending` is set.
    mute(true);
    ending = true;
    change({ status: 'ending' });
    send(note('commentary', say('work.limit')));
    // If the user hangs up within these five seconds, the later `stop` returns at its first line.
    setTimeout(stop, FAREWELL_MS);
  }

  function endGuard(): void {
    if (guardToken) bridge.audioGuard?.end(guardToken);
  }

  function stop(): void {
    if (!current) return;
    // Cleared before anything is closed, so a callback set off by the closing can't run through
    // `stop` a second time.
    current = false;
    work.close();
    clearInterval(ticker);
    const metrics = monitor.close();
    release?.(metrics);
    input.close();
    endGuard();
    peer?.releaseInput();
    // Sent on the peer directly, because `send` drops events once `current` is false.
    peer?.send({ type: 'session.close' });
    if (startedAt === undefined) peer?.close();
    else setTimeout(() => peer?.close(), FAREWELL_MS);
    speaker.srcObject = null;
    // The keeper isn't closed with the call: it takes the final rows here and stays reachable
    // through the returned getter.
    keeper?.show(transcript.finish());
    change({ active: false, muted: false });
  }

  change({ active: true, status: 'connecting', muted: false });
  // Each refusal is the ending of a phrase key, so 'noAccount' is told as `call.noAccount`. If the
  // call was ended meanwhile, `fail` says nothing and `dial` isn't reached.
  prepare()
    .then((refusal) => (refusal ? fail(say(`call.${refusal}`)) : current && dial()))
    .catch(() => fail(say('call.failed')));

  return { account, stop, mute, observe: work.observe, keeper: () => keeper };
}

/** What the guard's judge is told of the conversation. */
function dialogueOf(history: readonly HistoryLine[], rows: SpokenRows): string {
  const said = rows
    .slice(-6)
    .map(({ role, content }) => ({ role: role === 'user' ? role : 'assistant', text: content }));
  // The cut keeps the end, so the latest words survive: of 2000 characters the first 500 go,
  // possibly in the middle of a line.
  return [...history, ...said]
    .map(({ role, text }) => `${role}: ${text}`)
    .join('\n')
    .slice(-1500);
}
