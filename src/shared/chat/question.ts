import { isRecord, jsonOf } from '../record.ts';

/** The tool by which the agent asks the user. Live and stored, it is shown as a question, never as a step. */
export const QUESTION_TOOL = 'clarify';

/** What the agent hears when the tab that it asked in was closed. */
export const CLOSED_TAB_ANSWER = '标签已关闭，本次澄清已跳过。';

/** What may stand beside the answer. */
export const NO_ANSWERS = ['question', 'error'];

/** What the user answered, from the tool's stored result. Some engines call it something else than "answer". */
export function answerIn(result: string): string | undefined {
  const said = jsonOf(result);
  if (!isRecord(said)) return result;
  const texts = Object.entries(said).filter(([name, value]) => typeof value === 'string' && !NO_ANSWERS.includes(name));
  const { answer = texts.at(-1)?.[1] } = said;
  return typeof answer === 'string' ? answer : undefined;
}
