import { t } from '../../i18n/index.ts';
import { mayTakeFocusLater, SETTLING_MS, toast } from '../../ui/index.ts';
import type { ComposerHandle } from '../composer/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import type { AnswerOutcome, AskedSecret, DashboardChatTransport, LegacyRoad } from '../transport/index.ts';

interface AnswerDeps {
  composer(): ComposerHandle | null;
  transport(): Pick<DashboardChatTransport, 'answerQuestion' | 'answerSecret' | 'view'>;
  legacy: LegacyRoad;
  /** Something stands in the text field. */
  isTyping(): boolean;
}

/** The user's answers to the agent's questions. Each goes by the road that holds its question, and never as a message. */
export function createAnswers({ composer, transport, legacy, isTyping }: AnswerDeps) {
  const waitingQuestion = (): string | null => legacy.view.get().questions[0] ?? transport().view().question;
  /** The question in sight, and what was going on as it came. */
  let shown: { question: string | null; since: number; wasTyping: boolean } | undefined;

  async function answer(requestId: string, text: string): Promise<AnswerOutcome | 'failed'> {
    try {
      if (!legacy.view.get().questions.includes(requestId)) return await transport().answerQuestion(requestId, text);
      return (await legacy.requests.answer(requestId, text)) ? 'taken' : 'failed';
    } catch (error) {
      console.warn('[chat] an answer was not delivered', error);
      return 'failed';
    }
  }

  /** False when it didn't get through. */
  async function giveSecret({ requestId }: AskedSecret, value: string): Promise<boolean> {
    const mayTakeFocus = mayTakeFocusLater();
    const { secrets } = legacy.view.get();
    if (secrets.some((it) => it.requestId === requestId)) {
      if (!(await legacy.requests.answerSecret(requestId, value))) return false;
    } else if ((await transport().answerSecret(requestId, value)) === 'over' && value !== '') {
      toast(t('chat.secret.over'), { tone: 'warn' });
    }
    if (mayTakeFocus()) composer()?.focus(); // The pressed button goes.
    return true;
  }

  /** The failure of a request never holds what was entered. */
  const orFalse = (answered: Promise<boolean>) =>
    answered.catch((error) => {
      console.warn('[chat] an answer was not delivered', error);
      return false;
    });

  /** Has the password or key entered in a window of its own; closing that leads back to the card. */
  function enterSecret(request: AskedSecret): Promise<boolean> {
    const { kind, variable, prompt } = request;
    const entered = window.ostrelAPI.promptSecret({ kind, variable, prompt });
    return orFalse(entered.then((value) => value === '' || giveSecret(request, value)));
  }

  const refuseSecret = (request: AskedSecret) => orFalse(giveSecret(request, ''));

  return {
    enterSecret,
    refuseSecret,

    /** After every drawing. */
    look(): void {
      const question = waitingQuestion();
      if (question !== shown?.question) shown = { question, since: performance.now(), wasTyping: isTyping() };
    },

    /** Whether what the user sends now, or began to say then, is for the agent's question: not if it was there before that. */
    isAsked(saidAt?: number): boolean {
      const question = waitingQuestion();
      if (question === null || question !== shown?.question) return false;
      return (saidAt === undefined && !shown.wasTyping) || (saidAt ?? performance.now()) - shown.since >= SETTLING_MS;
    },

    /** A typed "/approve" or "/deny" does what the card's buttons do. False: it isn't meant for a password or key. */
    async decideOnSecret(decision: 'approve' | 'deny'): Promise<boolean> {
      const [byLegacy, byDashboard] = [legacy.view.get(), transport().view()];
      const request = byLegacy.secrets[0] ?? byDashboard.secret;
      if (!request || byLegacy.approval || byDashboard.approval) return false;
      const isDone = await (decision === 'approve' ? enterSecret : refuseSecret)(request);
      if (!isDone) toast(t('chat.clarify.error'), { tone: 'bad' });
      return true;
    },

    /** From the question's card. False: it stays open. */
    async answerOnCard(requestId: string, text: string): Promise<boolean> {
      const mayTakeFocus = mayTakeFocusLater();
      const outcome = await answer(requestId, text);
      if (outcome === 'failed') return false;
      if (outcome === 'over' && text.trim() !== '') composer()?.putBack(text);
      if (mayTakeFocus()) composer()?.focus(); // The pressed button goes.
      return true;
    },

    /** From the text field. False: nobody waits for an answer, so the text is a message. */
    async answerByTyping(text: string, attachments: readonly ChatAttachment[]): Promise<boolean> {
      const question = waitingQuestion();
      if (question === null) return false;
      // Files alone say nothing, and to the engine an empty answer means "decide yourself".
      const outcome = text === '' ? 'taken' : await answer(question, text);
      if (outcome === 'over') return false;
      if (outcome === 'failed') toast(t('chat.clarify.error'), { tone: 'bad' });
      else if (attachments.length > 0) toast(t('chat.clarify.attachmentsKept'), { tone: 'warn' });
      // An answer is text alone. Its files wait in the composer for the next message.
      composer()?.putBack(outcome === 'failed' ? text : '', attachments);
      return true;
    },
  };
}
