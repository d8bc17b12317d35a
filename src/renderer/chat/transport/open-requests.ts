import { fieldsOf, listOf } from '../../../shared/record.ts';
import { t } from '../../i18n/index.ts';
import type { ClarifyMessage } from '../rows/index.ts';
import { withSteps } from './approval.ts';
import { readNewestItems } from './history.ts';
import { readNote, writeNote } from './kept-notes.ts';
import { appendClarifyRequest } from './reducer/clarify.ts';
import type { Tab } from './tab.ts';
import { replacePassing } from './turn-failure.ts';
import type { AskedSecret, AskedStep } from './types.ts';

/** What the engine waits for. Answers never stand there. */
interface Asked {
  questions: readonly Pick<ClarifyMessage, 'requestId' | 'question' | 'choices'>[];
  steps: readonly AskedStep[];
  secrets: readonly AskedSecret[];
}

/**
 * The engine says only once what it asks. Until that is answered it is kept, so that a page can ask again what an earlier
 * one had asked: for this very window when the engine ends with Quorvel, and else beyond a quit.
 */
export function createOpenRequests(tab: Tab) {
  let kept = { id: tab.conversation.storedId, text: '' };
  /** What an earlier page was asked, until the engine says whether its turn still runs. */
  let left: Promise<Asked> | undefined;
  let isReading = false;
  let wasKnown = false;
  const isFar = () => tab.options.connectionMode !== 'local';

  function keep(): void {
    if (tab.away) return; // The other engine goes on waiting.
    const { questions, approval, secrets } = tab.asking;
    const rows = questions.length > 0 ? tab.options.transcript.rows() : [];
    const asked: Asked = {
      questions: rows.flatMap((row) =>
        row.kind === 'clarify' && questions.includes(row.requestId)
          ? { requestId: row.requestId, question: row.question, choices: row.choices }
          : [],
      ),
      steps: approval?.steps ?? [],
      secrets,
    };
    const isNothing = questions.length + asked.steps.length + secrets.length === 0;
    const next = { id: tab.conversation.storedId, text: isNothing ? '' : JSON.stringify(asked) };
    if (next.text === kept.text && (next.text === '' || next.id === kept.id)) return;
    if (kept.text !== '' && next.id !== kept.id) writeNote('asked', isFar(), kept.id, '');
    kept = next;
    writeNote('asked', isFar(), next.id, next.text);
  }

  /** Asks again what still waits. Of a step whose result is stored, "Approve" would allow whatever comes next. */
  async function askAgain(): Promise<void> {
    const { identity, turns } = tab;
    const asked = await left;
    const stored = await readNewestItems(tab.conversation.storedId, tab.options.profile);
    if (identity !== tab.identity || turns.executing?.turn !== tab.turns.executing?.turn) return;
    const ended = new Set(stored.map((item) => (item.kind === 'tool_result' ? item.callId : undefined)));
    const steps = asked?.steps.filter(({ callId }) => (callId ? !ended.has(callId) : !isFar())) ?? [];
    for (const { requestId, question, choices } of asked?.questions ?? []) {
      tab.updateBegunRows((rows) => appendClarifyRequest(rows, { request_id: requestId, question, choices }));
    }
    const { questions, approval, secrets } = tab.asking;
    if (asked) {
      tab.setAsking({
        questions: [...new Set([...asked.questions.map(({ requestId }) => requestId), ...questions])],
        secrets: [...asked.secrets, ...secrets],
        ...(steps.length > 0 && { approval: withSteps(approval, ...steps) }),
      });
    }
    const { question, approval: leave, secret } = tab.view.get();
    const isMidStep = stored.findLast((item) => item.kind !== 'reasoning')?.kind === 'tool_call';
    if (!isFar() || !isMidStep || question || leave || secret) return;
    tab.mayAsk = true;
    tab.options.setToolProgress(t('chat.mayAsk'));
    replacePassing(tab, 'connectionLost', 'mayAsk'); // No progress is shown below these.
  }

  tab.view.subscribe(() => {
    const { activityKnown, engineRunning } = tab.view.get();
    const isBack = activityKnown && !wasKnown;
    wasKnown = activityKnown;
    // While nobody listened, more may have been asked.
    const mayWait = engineRunning && (left !== undefined || (isFar() && tab.missed !== 'nothing'));
    if (isBack && !isReading && mayWait) {
      isReading = true;
      void askAgain().finally(settle);
    } else if (isBack && !isReading) left = undefined;
    if (!left) keep();
  });

  function settle(): void {
    isReading = false;
    left = undefined;
    keep();
  }

  return {
    /** Takes up what an earlier page of this conversation was asked, once the engine says that its turn still runs. */
    recall(): void {
      const id = tab.conversation.storedId;
      left = read(isFar(), id);
      kept = { id, text: 'of an earlier page' };
    },
    async hasLeft(): Promise<boolean> {
      const { questions, steps, secrets } = await read(isFar(), tab.conversation.storedId);
      return questions.length + steps.length + secrets.length > 0;
    },
  };
}

async function read(isFar: boolean, id: string | null): Promise<Asked> {
  const { questions, steps, secrets } = fieldsOf(await readNote('asked', isFar, id));
  return { questions: listOf(questions), steps: listOf(steps), secrets: listOf(secrets) } as unknown as Asked;
}
