import type { KanbanResult } from '../../shared/engine/boards.ts';
import type { RemoteFailureCode } from '../../shared/engine/remote-failure.ts';
import { COMMAND_LIMIT_MS, type EngineCommandResult, profileArgs } from '../engine-files/index.ts';

export type RunKanban = <Data>(
  args: string[],
  options: { profile?: string; parseJson?: boolean; timeoutMs?: number },
) => Promise<KanbanResult<Data>>;

/** Runs `kanban` on a command line of the engine, wherever that is. Never rejects. */
export function kanbanOn(
  run: (words: string[], options: { timeoutMs: number }) => Promise<EngineCommandResult>,
): RunKanban {
  return async (args, { profile, parseJson, timeoutMs = COMMAND_LIMIT_MS }) => {
    let stdout: string | undefined;
    try {
      const { ok, output, error } = await run([...profileArgs(profile), 'kanban', ...args], { timeoutMs });
      stdout = output;
      if (!ok) return { success: false, error, stdout };
      return { success: true, stdout, ...(parseJson && { data: JSON.parse(stdout) }) };
    } catch (error) {
      const about = error instanceof SyntaxError ? "Failed to parse JSON from 'quorvel kanban': " : '';
      const { message, code } = error as Error & { code?: RemoteFailureCode };
      return { success: false, error: about + message, errorCode: code, stdout };
    }
  };
}

export const unsupportedInRemote: RunKanban = async () => ({
  success: false,
  unsupportedMode: true,
  error:
    'Kanban requires either a local Quorvel install or SSH tunnel mode. Plain remote (HTTP+API key) mode does not yet expose the kanban API. Switch to SSH tunnel mode in Settings to use the board against a remote Quorvel.',
});
