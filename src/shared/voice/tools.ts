export const SUBMIT_TOOL = 'submit_to_ostrel';
export const AMEND_TOOL = 'amend_ostrel_task';

function tool(name: string, description: string, properties: Record<string, object>) {
  const parameters = { type: 'object', properties, required: Object.keys(properties), additionalProperties: false };
  return { type: 'function', name, description, strict: true, parameters };
}

/** What the voice model may call. Only the delegations in `targets` can be corrected. */
export function liveOstrelTools(targets: readonly string[] = []) {
  const submit = tool(SUBMIT_TOOL, '将一项完整的新任务交给当前聊天，沿用其模型、工作目录、工具和审批。', {
    request: { type: 'string', description: '用户的完整要求，含所有限制条件。' },
  });
  if (targets.length === 0) return [submit];
  const amend = tool(AMEND_TOOL, '只更正指定的已受理任务，不启动新任务。', {
    original_delegation_id: { type: 'string', enum: [...targets] },
    request: { type: 'string' },
  });
  return [submit, amend];
}
