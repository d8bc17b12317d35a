import { t } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import type { ComposerHandle } from '../composer/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import type { AnswerOutcome, DashboardChatTransport, LegacyRoad } from '../transport/index.ts';

interface AnswerDeps {
  composer(): ComposerHandle | null;
  transport(): Pick<DashboardChatTransport, 'answerQuestion' | 'view'>;
  legacy: LegacyRoad;
}

/** The user's answers to the agent's questions. Each goes by the road that holds its question, and never as a message. */
export function createAnswers({ composer, transport, legacy }: AnswerDeps) {
  const waitingQuestion = (): string | null => legacy.view.get().question ?? transport().view().question;

  async function answer(requestId: string, text: string): Promise<AnswerOutcome | 'failed'> {
    try {
      if (requestId !== legacy.view.get().question) return await transport().answerQuestion(requestId, text);
      return (await legacy.answer(requestId, text)) ? 'taken' : 'failed';
    } catch (error) {
      console.warn('[chat] an answer was not delivered', error);
      return 'failed';
    }
  }

  return {
    waitingQuestion,

    /** From the question's card. False: it stays open. */
    async answerOnCard(requestId: string, text: string): Promise<boolean> {
      const outcome = await answer(requestId, text);
      if (outcome === 'failed') return false;
      if (outcome === 'over' && text.trim() !== '') composer()?.putBack(text);
      composer()?.focus(); // The pressed button goes.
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
