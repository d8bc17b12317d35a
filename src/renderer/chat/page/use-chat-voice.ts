import { useI18n } from '../../i18n/index.ts';
import { mergeVoiceRows, useVoice } from '../../voice/index.ts';
import { all } from '../../window-events.ts';
import { readinessText } from '../composer/index.ts';
import { isAside } from '../rows/index.ts';
import type { ChatPageProps, useChatPage } from './use-chat-page.ts';
import { isInTurn } from './work.ts';

/** Lends this page to dictation, hands-free talk and live calls. */
export function useChatVoice(
  { tabs, runId, profile, activity, draftBinding, inSight, backgroundClosed }: ChatPageProps & { inSight: boolean },
  { page, transport, readiness, model }: ReturnType<typeof useChatPage>,
) {
  const { t } = useI18n();
  const { transcript, store, queue } = page;
  const { route } = model;

  /** Waits for the engine's word that the turn has ended, if it gives one. */
  async function stopTurn(): Promise<void> {
    const stop = page.legacy.captureStop() ?? transport.captureImageInterrupt();
    const hasEnded = await stop?.().catch(() => false);
    if (!hasEnded && isInTurn(page.work())) page.handleAbort();
  }

  return useVoice({
    account: { profile, provider: route.provider, baseUrl: route.baseUrl || undefined, model: route.model },
    // Behind another page nothing would show that the microphone is open, and nothing could close it.
    visible: inSight && !backgroundClosed,
    refusal: readiness.ok ? undefined : readinessText(readiness, t),
    draft: draftBinding,
    composer: () => page.composer.current,
    chat() {
      const { sessionId } = store.get();
      const work = page.work();
      const { entries, stuck, owned, dispatching } = queue.view();
      const sending = owned > 0 || dispatching || (entries.length > 0 && !stuck && !transport.view().queueParked);
      const { isInPlaceOf } = transport;
      return {
        rows: transcript.rows(),
        sessionId,
        isInPlaceOf,
        busy: isInTurn(work),
        asking: work === 'asking',
        sending,
        closing: activity.closing,
      };
    },
    subscribe: (listener) => all(transcript.subscribe(listener), store.subscribe(listener), queue.subscribe(listener)),
    submitSpoken: page.submitSpoken,
    submitVoice: page.submitVoice,
    stopTurn,
    // What is said in a call is no part of a turn: it stays below the one that ran when it began.
    acceptVoiceTranscript: (spoken, removed) =>
      transcript.update((rows) => {
        const asides = new Map(rows.filter(isAside).map((row) => [row.id, row.kind ? undefined : row.aside]));
        const aside = { during: page.turnUnderWay()?.turnId };
        return mergeVoiceRows(
          rows,
          spoken.map((row) => ({ ...row, aside: asides.get(row.id) ?? aside })),
          removed,
        );
      }),
    prepareVoiceHistory: () => transport.prepareVoiceHistory(),
    holdPage: (dictation) => void activity.holdPage(dictation, true),
    onVoiceRetention: (held, state) => tabs.reportVoiceRetention(runId, held, state),
  });
}
