import { createLatest } from '../../latest.ts';
import { createStore } from '../../store.ts';
import { isVoiceStopCommand } from './phrases.ts';

type ConversationState = 'idle' | 'listening' | 'thinking' | 'speaking';

interface VoiceConversationDeps {
  /** Gives the agent's reply, if one came. */
  send(text: string, saidAt: number): Promise<string | null>;
  speak(text: string): Promise<unknown>;
  stopSpeaking(): void;
  onStopPhrase(): void;
}

/** Who speaks when. Whatever the user says supersedes the turn before it, whose reply is then never read. */
export function createVoiceConversation({ send, speak, stopSpeaking, onStopPhrase }: VoiceConversationDeps) {
  const state = createStore<ConversationState>('idle');
  const turns = createLatest();

  /** Answers a test whether the new turn is still the current one. */
  function supersede(next: ConversationState): () => boolean {
    const isCurrent = turns.begin();
    stopSpeaking();
    state.set(next);
    return isCurrent;
  }

  async function speakReply(reply: string): Promise<void> {
    if (state.get() === 'idle') return;
    const isCurrent = supersede('speaking');
    await speak(reply);
    if (isCurrent()) state.set('listening');
  }

  return {
    state,
    speakReply,
    start: () => void (state.get() === 'idle' && state.set('listening')),
    // The playback is the window's: a tab that is idle must not stop another's.
    stop: () => void (state.get() !== 'idle' && supersede('idle')),
    notifyBargeIn: () => void (state.get() === 'speaking' && supersede('listening')),

    async submitUtterance(said: string, saidAt: number): Promise<void> {
      const text = said.trim();
      if (state.get() === 'idle' || !text) return;
      if (isVoiceStopCommand(text)) return onStopPhrase();
      const isCurrent = supersede('thinking');
      const reply = await send(text, saidAt);
      if (!isCurrent()) return;
      if (reply) await speakReply(reply);
      else state.set('listening');
    },
  };
}
