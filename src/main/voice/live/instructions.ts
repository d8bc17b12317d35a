/** What the service's two models are told. The call is held in Mandarin. */
import type { LiveSetup } from '../../../shared/voice/live.ts';
import { liveOstrelTools } from '../../../shared/voice/tools.ts';

export const MAX_OUTPUT_TOKENS = 2048;

/**
 * Takes the place of the plain line on interruptions when guardNoise is on: the model is to work
 * out first whom the speaker addresses, and to go on with its answer if it is someone else.
 */
const ONE_TO_ONE =
  '这是一对一的通话。先判断说话人在对谁说：对旁人或公众说的话不是请求，不回应、不转达、不建议、不代答、不委托，正在进行的回答继续。' +
  '用户明确向你提问、更正或叫停时，让出话轮并倾听，不需要唤醒词。忽略咳嗽和电视声；用户犹豫时多等一会儿。';

/**
 * For the relay model, not the one that speaks. The two tool names stand here as plain text, so
 * they must stay the same as the names that liveOstrelTools declares.
 */
const HAND_OVER = [
  '你是当前 Quorvel 聊天的任务转交员。',
  '用户提出明确的新任务时，必须调用 submit_to_ostrel 并带上完整要求，不得只作口头承诺。',
  '用户修改、限制或撤回部分要求时，只用 amend_ostrel_task；目标取自应用为已受理任务公布的任务编号，绝不猜测，目标不明时先请用户澄清。',
  '保留完整要求；不自行执行、审批或编造结果；询问进度或细节时不重复提交；更正已收到不等于已执行。',
].join('\n');

/**
 * Each entry becomes one line of the prompt. The speed is written in as it comes, 1.25 as "1.25
 * 倍"; its range is checked beforehand, in isLiveSetup.
 */
export function liveInstructions({ guardNoise, speed }: LiveSetup): string {
  return [
    '你正在 Quorvel 桌面应用的当前聊天中与用户通话，可以把任务交给本聊天的代理，并收到它的进度和结果；被问到能否与 Quorvel 协作时如实说可以。用自然的普通话交谈，等用户说完再回答，不复述转写内容。',
    'Backchannel policy: 用简短自然的应答表示在听，给用户留出说完的时间。',
    'Interruption policy:',
    guardNoise ? ONE_TO_ONE : '用户插话时及时让出话轮。',
    `语速偏好为正常的 ${speed} 倍，保持自然的断句和重音。`,
    'Delegation policy:',
    'Backend tools: 本聊天的 Quorvel 代理可以使用它的工作目录、文件、终端以及已启用的技能和工具。所说的任务，就是把用户的要求交给当前聊天。有关当前窗口或文件的问题，只依据工具结果和聊天上下文回答。',
    'Delegate to the backend when: 用户提出明确的工作要求，例如查看项目文件、在终端计算、补充或更正已转交的任务。先转交，再依据聊天的受理回执和工具结果汇报进度；耗时的任务只简短说明一次。',
    'Do not delegate when: 闲聊、询问如何使用 Quorvel、追问已给出的结果。用户只问能否开始任务时，回答可以并询问要做什么；用户已给出目标时立即转交。',
    '持有任务的聊天确认收到更正之前，绝不说已经改好；确认收到也不表示工作已经重做。',
  ].join('\n');
}

/** A second model of the same account turns spoken requests into calls of our tools. */
export const ostrelRelay = (model: string) => ({
  type: 'responses',
  responses: {
    model,
    parallel_tool_calls: false,
    tool_choice: 'auto',
    max_output_tokens: MAX_OUTPUT_TOKENS,
    instructions: HAND_OVER,
    tools: liveOstrelTools(),
  },
});
