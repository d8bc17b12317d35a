import type { LegacyQuestion } from '../../../../shared/chat/legacy-road.ts';
import { approvalRequest, hasRunningStep, markDenied } from '../approval.ts';
import { type QuestionEnd, resolveClarifyRequest } from '../reducer/clarify.ts';
import type { Transcript } from '../transcript.ts';
import type { ApprovalRequest, AskedSecret } from '../types.ts';

/** What the turn waits for the user to answer. */
export interface LegacyAsking {
  /** Request id of a question. */
  question: string | null;
  approval: (ApprovalRequest & { requestId: string }) | null;
  /** Passwords and keys, in the order in which they were asked for. */
  secrets: readonly AskedSecret[];
}

export const NOTHING_ASKED: LegacyAsking = { question: null, approval: null, secrets: [] };

export const isAsking = ({ question, approval, secrets }: LegacyAsking): boolean =>
  question !== null || approval !== null || secrets.length > 0;

interface RequestsDeps {
  transcript: Transcript;
  asking(): LegacyAsking & { turn: object | null };
  show(changes: Partial<LegacyAsking>): void;
  /** The tab was closed while its work went on. */
  isUnattended(): boolean;
  addQuestion(question: { request_id: string; question: string; choices: readonly string[] }): void;
}

/** The requests of the legacy road's turn. The main process carries each answer to the engine. */
export function createRequests({ transcript, asking, show, isUnattended, addQuestion }: RequestsDeps) {
  function closeQuestion(end: QuestionEnd, requestId = asking().question): void {
    if (requestId === null) return;
    transcript.update((rows) => resolveClarifyRequest(rows, requestId, end));
    if (requestId === asking().question) show({ question: null });
  }

  /** False when the main process holds no such question. */
  async function answer(requestId: string, text: string): Promise<boolean> {
    if (!(await window.ostrelAPI.respondClarify(requestId, text))) return false;
    closeQuestion({ answer: text }, requestId);
    return true;
  }

  /** False when that didn't get through: the request then still waits. */
  async function decide(choice: 'once' | 'deny'): Promise<boolean> {
    const { approval, turn } = asking();
    if (!approval) return true;
    // Gone at once: a second press would allow what the agent asks next.
    show({ approval: null });
    if (await window.ostrelAPI.respondClarify(approval.requestId, choice).catch(() => false)) {
      if (choice === 'deny') transcript.update((rows) => markDenied(rows, approval));
      return true;
    }
    if (turn === asking().turn && !asking().approval) show({ approval: { ...approval, unreached: true } });
    return false;
  }

  const withoutSecret = (requestId: string) => asking().secrets.filter((it) => it.requestId !== requestId);

  /** An empty value refuses. */
  async function answerSecret(requestId: string, value: string): Promise<boolean> {
    if (!(await window.ostrelAPI.respondClarify(requestId, value))) return false;
    show({ secrets: withoutSecret(requestId) });
    return true;
  }

  /** Nobody will answer any more: questions are skipped, all else is refused. */
  function refuse(): void {
    const { question, secrets } = asking();
    // The engine's own time limit ends what doesn't get through.
    if (question !== null) answer(question, '').catch(() => {});
    void decide('deny');
    for (const { requestId } of secrets) answerSecret(requestId, '').catch(() => {});
  }

  return {
    take({ requestId, kind, question, reason, variable, choices }: LegacyQuestion): void {
      if (kind === 'question') {
        addQuestion({ request_id: requestId, question, choices });
        show({ question: requestId });
      } else if (kind === 'approval') {
        show({ approval: { ...approvalRequest(transcript.rows(), reason, question), requestId } });
      } else {
        show({ secrets: [...withoutSecret(requestId), { requestId, kind, variable, prompt: question }] });
      }
      if (isUnattended()) refuse();
    },

    /** The engine has given up waiting: the step that needed the answer is over, or the agent speaks again. */
    withdrawOverdue(endedStep?: string): void {
      const { approval, secrets } = asking();
      if (endedStep !== undefined && approval?.callId === endedStep) show({ approval: null });
      const goesOn = endedStep === undefined || !hasRunningStep(transcript.rows());
      if (secrets.length > 0 && goesOn) show({ secrets: [] });
    },

    /** The turn is over. */
    end(): void {
      closeQuestion({ unanswered: true });
      show(NOTHING_ASKED);
    },

    closeQuestion,
    answer,
    decide,
    answerSecret,
    refuse,
  };
}
