import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { ChatMessage } from '../rows/index.ts';

const FILE_MUTATION_TOOL_NAMES = ['write_file', 'patch', 'terminal'];

/** The last finished call that may have changed files. Over SSH nothing is watched, so this tells when to look again. */
export function latestProjectTreeToolCompletion(messages: readonly ChatMessage[], mode: ConnectionMode): string | null {
  if (mode !== 'ssh') return null;
  for (const row of messages.toReversed()) {
    if ((row.kind !== 'tool_call' && row.kind !== 'tool_result') || !FILE_MUTATION_TOOL_NAMES.includes(row.name))
      continue;
    if (row.kind === 'tool_result' || row.status === 'completed' || row.status === 'failed') return row.callId;
  }
  return null;
}
