import { isRecord, jsonOf } from '../record.ts';

/** The tool by which the agent asks the user. Live and stored, it is shown as a question, never as a step. */
export const QUESTION_TOOL = 'clarify';

/** What the agent hears when the tab that it asked in was closed. */
export const CLOSED_TAB_ANSWER = '标签已关闭，本次澄清已跳过。';

/** What the user answered, from the tool's stored result. */
export function answerIn(result: string): string | undefined {
  const said = jsonOf(result);
  const { answer } = isRecord(said) ? said : { answer: result };
  return typeof answer === 'string' ? answer : undefined;
}
