import { t } from '../i18n/index.ts';
import { nameInQuitQuestion } from '../quitting/index.ts';
import { createStore } from '../store.ts';
import { toast } from '../ui/index.ts';
import { all, onWindowEvent } from '../window-events.ts';
import { createDictation } from './dictation/dictation.ts';
import { createHandsFree } from './hands-free/hands-free.ts';
import type { VoiceHost, VoiceMode } from './host.ts';
import { type CallChoices, createLiveCalls } from './live/calls.ts';

export type ChatVoice = ReturnType<typeof createChatVoice>;

/** The three ways to speak in one chat tab. One at a time has the microphone. */
export function createChatVoice(host: () => VoiceHost) {
  /** What went wrong last, in the user's words. */
  const error = createStore('');
  /** Dictated words that stand nowhere else, as the notice tells them: the tab keeps them until they are dismissed. */
  const leftOver = createStore('');
  const mode = createStore<VoiceMode>('none');
  const dictation = createDictation(host, (text, holdsWords) => {
    if (holdsWords) return leftOver.set(`${leftOver.get()} ${text}`.trim());
    error.set(text);
    endWithTyping();
  });
  const handsFree = createHandsFree(host, error.set);
  const calls = createLiveCalls(host, error.set);

  /** Whoever goes on by typing needs no more advice on how to speak. */
  function endWithTyping(): void {
    const { draft } = host();
    const before = draft.read()?.textRevision;
    const end = all(
      draft.subscribe(() => draft.read()?.textRevision !== before && error.set('')),
      error.subscribe(() => end()),
    );
  }

  function settle(): void {
    const { active, saveState } = calls.state.get();
    const held = active || saveState !== 'idle' || leftOver.get() !== '';
    mode.set(active ? 'call' : handsFree.state.get() !== 'idle' ? 'hands-free' : dictation.state.get());
    host().onVoiceRetention(held, held ? `${active}:${saveState}` : undefined);
  }
  for (const state of [dictation.state, handsFree.state, calls.state, leftOver]) state.subscribe(settle);

  const hasLooseWords = () => dictation.state.get() !== 'none' || handsFree.hasHeard() || leftOver.get() !== '';

  /** For when the chat, or what lies around it, may have changed. */
  function follow(): void {
    if (!host().visible) {
      if (mode.get() === 'call' || mode.get() === 'hands-free') toast(t('voice.outOfSight'));
      dictation.finish();
      handsFree.stop();
    }
    handsFree.follow();
    calls.follow();
  }

  /** A start that still waits for its checks has no mode yet, and gives way to the next. */
  function begin(start: () => unknown): void {
    if (mode.get() !== 'none' || !host().visible) return;
    dictation.cancel();
    handsFree.stop();
    error.set('');
    start();
  }

  /** The tab is gone, or its user another. */
  function endAll(): void {
    dictation.cancel();
    handsFree.invalidate();
    calls.invalidate();
    leftOver.set('');
  }

  return {
    host,
    error,
    leftOver,
    mode,
    dictation,
    handsFree,
    calls,
    follow,
    toggleDictation: () => (mode.get() === 'recording' ? dictation.finish() : begin(dictation.start)),
    startHandsFree: () => begin(handsFree.start),
    startCall: (choices: CallChoices) => begin(() => calls.start(choices)),

    /** Follows the chat until the returned function ends everything. */
    attach(): () => void {
      let attached = true;
      // A turn's end is several changes in a row; only after the last is its outcome true.
      return all(
        host().subscribe(() => queueMicrotask(() => attached && follow())),
        window.ostrelAPI.onRootContextInvalidated(endAll),
        onWindowEvent('auth:changed', endAll),
        nameInQuitQuestion(() =>
          calls.hasUnsaved()
            ? { text: t('voice.endsWithQuorvel'), saving: { save: calls.finish, failed: t('voice.lostWithQuorvel') } }
            : undefined,
        ),
        nameInQuitQuestion(() => (hasLooseWords() ? { text: t('voice.dictation.ends') } : undefined)),
        () => {
          attached = false;
          endAll();
        },
      );
    },
  };
}
