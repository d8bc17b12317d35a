import { normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';
import type { LiveVoice, VoiceAccount } from '../../../shared/voice/live.ts';
import { pause } from '../../pause.ts';
import { createStore, withChanges } from '../../store.ts';
import type { VoiceHost } from '../host.ts';
import { say } from '../words.ts';
import { type CallState, type LiveCall, startLiveCall } from './call.ts';
import { realtimeContext } from './context.ts';

/** "guard" asks the model to mind whom the speaker addresses; "verified" has each utterance judged first. */
export type InputMode = 'normal' | 'guard' | 'verified';

export interface CallChoices {
  includeChatText: boolean;
  voice: LiveVoice;
  speed: number;
  inputMode: InputMode;
}

const LOOK_AGAIN_MS = 50;

/** The calls of one chat tab: one at a time, and the next only once the last one's words are stored. */
export function createLiveCalls(host: () => VoiceHost, onError: (text: string) => void) {
  const state = createStore<CallState>({ active: false, status: 'connecting', muted: false, saveState: 'idle' });
  const change = (changes: Partial<CallState>) => state.update((now) => withChanges(now, changes));
  let call: LiveCall | undefined;
  let sessionId = host().chat().sessionId;

  function start({ includeChatText, voice, speed, inputMode }: CallChoices): void {
    const { account, chat } = host();
    if (state.get().active || state.get().saveState !== 'idle' || chat().closing) return;
    const setup = {
      voice,
      speed,
      guardNoise: inputMode !== 'normal',
      history: realtimeContext(chat().rows, includeChatText),
    };
    call = startLiveCall({ host, account, setup, verified: inputMode === 'verified', change, onError });
  }

  /** The conversation or the user is another: the call ends, and what it hasn't stored goes nowhere. */
  function invalidate(): void {
    const ended = call;
    call = undefined;
    ended?.keeper()?.drop();
    ended?.stop();
    if (ended) onError('');
  }

  function follow(): void {
    const { account, visible, chat } = host();
    const before = sessionId;
    sessionId = chat().sessionId;
    const isOther = before && before !== sessionId && !chat().isInPlaceOf(before);
    if (isOther || call?.keeper()?.isOrphaned()) invalidate();
    if (!call) return;
    // Another model ends the call, but its words still belong to this conversation.
    const hasOtherModel = isAnotherRoute(call.account, account);
    if (visible && hasOtherModel && state.get().active) onError(say('call.otherModel'));
    if (!visible || hasOtherModel) call.stop();
    call.observe();
    call.keeper()?.follow();
  }

  const hasUnsaved = () => call?.keeper()?.hasUnsaved() === true;

  /** Hangs up, and stores what was said. Fails when that can't be stored: it then waits for the user's retry. */
  async function finish(): Promise<void> {
    call?.stop();
    if (!hasUnsaved()) return;
    // The words wait for the end of the chat's turn.
    if (host().chat().busy) await host().stopTurn();
    call?.keeper()?.retry();
    follow();
    while (state.get().saveState === 'saving') await pause(LOOK_AGAIN_MS);
    if (hasUnsaved()) throw new Error('voice-history-not-saved');
  }

  return {
    state,
    hasUnsaved,
    finish,
    start,
    follow,
    invalidate,
    stop: () => call?.stop(),
    toggleMute: () => call?.mute(!state.get().muted),
    retrySave: () => call?.keeper()?.retry(),
  };
}

/** A chat's first prompt writes out its route, with an address and perhaps another name of the provider: that is no change. */
function isAnotherRoute(one: VoiceAccount, other: VoiceAccount): boolean {
  const addresses = [one, other].flatMap(({ baseUrl }) => normalizeModelBaseUrl(baseUrl) || []);
  return one.profile !== other.profile || one.model !== other.model || new Set(addresses).size > 1;
}
