import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import type { Outbox } from '../outbox/index.ts';
import { interjectionPrompt, interruptWithImage, type RequestQueue } from '../requests/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import type { DashboardChatTransport, LegacyRoad } from '../transport/index.ts';
import type { createChatActions } from './actions.ts';

interface PictureInterjectionDeps {
  activity: ChatRunActivity;
  outbox: Outbox;
  queue: RequestQueue;
  actions: ReturnType<typeof createChatActions>;
  legacy: LegacyRoad;
  transport(): DashboardChatTransport;
  now(): { profile: string; route: SessionModelOverride; outage: boolean };
  isPaused(): boolean;
  isAnswering(): boolean;
  /** The engine has begun the running turn, so that its question is in the conversation. */
  hasBegun(): boolean;
  /** Shows the newest row. */
  follow(): void;
  tell(text: string): void;
}

/**
 * Sends pictures into a running turn, or behind one that hasn't begun. Their draft stays until the engine or the queue
 * has taken them.
 */
export function createPictureInterjection(deps: PictureInterjectionDeps) {
  const { activity, outbox, queue, actions, legacy, transport, now, isPaused } = deps;

  function lease(): (() => boolean) | undefined {
    const stand = () => JSON.stringify([queue.generation(), now().route]);
    const begun = stand();
    return isPaused() || now().outage || !activity.claim() ? undefined : () => !isPaused() && stand() === begun;
  }

  function takesImages(): Promise<boolean | null> {
    const { provider, model, baseUrl, apiMode } = now().route;
    return window.ostrelAPI.getModelVisionCapability(provider, model, baseUrl, now().profile, apiMode);
  }

  return async (text: string, attachments: readonly ChatAttachment[]): Promise<boolean> => {
    const request = queue.make(text, attachments);
    const { requestId } = request;
    outbox.releaseSeen();
    // A question that is just being asked would be stopped and gone.
    if (deps.isAnswering() && !deps.hasBegun()) return queue.enqueue(request);
    outbox.keep(requestId, { text, prompt: interjectionPrompt(text), attachments });
    const taken = await interruptWithImage(
      {
        lease,
        takesImages,
        isAnswering: deps.isAnswering,
        captureStop: () => legacy.captureStop() ?? transport().captureImageInterrupt(),
        abort: actions.handleAbort,
        send(prompt, files, turn, typed) {
          deps.follow();
          const options = { skipLoadingCheck: true, directModelPrompt: true, turn, typed, requestId };
          return actions.handleSend(prompt, files, options);
        },
        tell: deps.tell,
      },
      text,
      attachments,
    );
    outbox.sent(requestId);
    return taken;
  };
}
