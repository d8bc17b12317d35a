import type { LegacyQuestion } from '../../../../shared/chat/legacy-road.ts';
import { askedStep, hasRunningStep, markDenied, withoutSteps, withSteps } from '../approval.ts';
import { type QuestionEnd, resolveClarifyRequest } from '../reducer/clarify.ts';
import type { Transcript } from '../transcript.ts';
import type { ApprovalRequest, AskedSecret, AskedStep } from '../types.ts';

/** What the turn waits for the user to answer. */
export interface LegacyAsking {
  /** Request ids of questions, in the order in which they were asked. */
  questions: readonly string[];
  approval: ApprovalRequest | null;
  /** Passwords and keys, in the order in which they were asked for. */
  secrets: readonly AskedSecret[];
}

export const NOTHING_ASKED: LegacyAsking = { questions: [], approval: null, secrets: [] };

export const isAsking = ({ questions, approval, secrets }: LegacyAsking): boolean =>
  questions.length > 0 || approval !== null || secrets.length > 0;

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
  /** The steps that ask questions, as far as the engine names them. */
  const askingSteps = new Set<string>();
  /** Questions whose answer is on its way. Their steps may end before that is known to have arrived. */
  const answering = new Set<string>();
  /** Whose approval is being answered. */
  let deciding: object | null = null;

  function closeQuestion(end: QuestionEnd, requestId: string): void {
    transcript.update((rows) => resolveClarifyRequest(rows, requestId, end));
    show({ questions: asking().questions.filter((it) => it !== requestId) });
  }

  /** False when the main process holds no such question. */
  async function answer(requestId: string, text: string): Promise<boolean> {
    answering.add(requestId);
    const isTaken = await window.ostrelAPI.respondClarify(requestId, text).finally(() => answering.delete(requestId));
    if (!isTaken) return false;
    closeQuestion({ answer: text }, requestId);
    return true;
  }

  /** False when that didn't get through: the request then still waits. */
  async function decide(choice: 'once' | 'deny'): Promise<boolean> {
    const { approval, turn } = asking();
    if (!approval) return true;
    // Behind an answer that doesn't arrive none may follow: the engine would take it for what it asked first.
    if (turn === deciding) return false;
    deciding = turn;
    // Gone at once: a second press would allow what the agent asks next.
    show({ approval: null });
    const answered = new Set<AskedStep>();
    for (const step of approval.steps) {
      if (!(await window.ostrelAPI.respondClarify(step.requestId ?? '', choice).catch(() => false))) break;
      answered.add(step);
      // The next turn may ask by the same id.
      if (turn !== asking().turn) break;
    }
    if (turn === deciding) deciding = null;
    if (choice === 'deny') transcript.update((rows) => markDenied(rows, [...answered]));
    const left = withoutSteps(approval, (step) => answered.has(step));
    if (!left) return true;
    const further = asking().approval;
    const still = further ? withSteps(left, ...further.steps) : left;
    if (turn === asking().turn) show({ approval: { ...still, unreached: true } });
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
    const { questions, secrets } = asking();
    // The engine's own time limit ends what doesn't get through.
    for (const question of questions) answer(question, '').catch(() => {});
    void decide('deny');
    for (const { requestId } of secrets) answerSecret(requestId, '').catch(() => {});
  }

  return {
    take({ requestId, kind, question, reason, variable, choices }: LegacyQuestion): void {
      if (kind === 'question') {
        addQuestion({ request_id: requestId, question, choices });
        show({ questions: [...asking().questions.filter((it) => it !== requestId), requestId] });
      } else if (kind === 'approval') {
        const { approval } = asking();
        const step = askedStep(transcript.rows(), approval, reason, question);
        show({ approval: withSteps(approval, { ...step, requestId }) });
      } else {
        show({ secrets: [...withoutSecret(requestId), { requestId, kind, variable, prompt: question }] });
      }
      if (isUnattended()) refuse();
    },

    /** The engine has given up waiting: the step that needed the answer is over, or the agent speaks again. */
    withdrawOverdue(endedStep?: string): void {
      const { approval, secrets } = asking();
      if (endedStep !== undefined) show({ approval: withoutSteps(approval, ({ callId }) => callId === endedStep) });
      const goesOn = endedStep === undefined || !hasRunningStep(transcript.rows());
      if (secrets.length > 0 && goesOn) show({ secrets: [] });
    },

    /** A step asks something, or has ended. More questions than such steps wait for nobody, the oldest first. */
    noteAskingStep(callId: string, isRunning: boolean): void {
      if (isRunning) {
        askingSteps.add(callId);
        return;
      }
      askingSteps.delete(callId);
      const open = asking().questions.filter((it) => !answering.has(it));
      const overdue = Math.max(0, open.length - askingSteps.size);
      for (const question of open.slice(0, overdue)) closeQuestion({}, question);
    },

    /** The turn is over. */
    end(): void {
      askingSteps.clear();
      for (const question of asking().questions) closeQuestion({ unanswered: true }, question);
      show(NOTHING_ASKED);
    },

    answer,
    decide,
    answerSecret,
    refuse,
  };
}
