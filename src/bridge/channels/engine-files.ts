import type { ReasoningLevel } from '../../shared/chat/reasoning-effort.ts';
import type { PublicConnectionConfig } from '../../shared/engine/connection.ts';
import type { AgentMemory } from '../../shared/engine/memory.ts';
import type { Toolset } from '../../shared/engine/toolsets.ts';
import type { AuxiliaryRoute, AuxiliaryTaskConfig } from '../../shared/models/auxiliary-tasks.ts';
import { call } from '../channel.ts';

export const engineFilesChannels = {
  /** True when a running sign-in was told to end. */
  'oauth-login-cancel': call<[], boolean>(),
  'get-chinese-reasoning-enabled': call<[], boolean>(),
  'set-chinese-reasoning-enabled': call<[enabled: boolean], boolean>(),
  'prepare-local-chinese-reasoning': call<[profile?: string]>(),
  'get-auxiliary-config': call<[profile?: string], AuxiliaryTaskConfig[]>(),
  'set-auxiliary-task': call<[task: string, route: Partial<AuxiliaryRoute>, profile?: string], boolean>(),
  'reset-auxiliary-config': call<[profile?: string], boolean>(),
  'get-env': call<[profile?: string], Record<string, string>>(),
  'get-config': call<[key: string, profile?: string], string | null>(),
  /** Whether the value stands in `config.yaml` now. Rejects with what the user is to read. */
  'set-config': call<[key: string, value: string | boolean, profile?: string], boolean>(),
  'get-quorvel-home': call<[profile?: string], string>(),
  'get-api-server-key-status': call<[profile?: string], { hasKey: boolean; source: string | null }>(),
  'invalidate-secrets-cache': call(),
  /** How hard the profile lets this model think; null when it says nothing of it. */
  'get-reasoning-override': call<[of: { model: string; profile?: string }], ReasoningLevel | null>(),
  'export-session': call<
    [request: { sessionId: string; outputDir: string; format?: string; profile?: string }],
    { ok: true } | { ok: false; error: string }
  >(),
  'get-connection-config': call<[], PublicConnectionConfig>(),
  'get-platform-enabled': call<[profile?: string], Record<string, boolean>>(),
  'set-profile-color': call<[name: string, color: string]>(),
  'set-profile-avatar': call<[name: string, dataUrl: string]>(),
  'remove-profile-avatar': call<[name: string]>(),
  'read-memory': call<[profile?: string], AgentMemory>(),
  'add-memory-entry': call<[content: string, profile?: string], boolean>(),
  /** `read` is the text that the page had read; if it is another by now, these writes fail with `CHANGED_MEANWHILE`. */
  'update-memory-entry': call<[index: number, content: string, profile?: string, read?: string], boolean>(),
  'remove-memory-entry': call<[index: number, profile?: string, read?: string], boolean>(),
  'write-user-profile': call<
    [content: string, profile?: string, read?: string],
    { success: boolean; error?: string }
  >(),
  'read-soul': call<[profile?: string], string>(),
  'write-soul': call<[text: string, profile?: string, read?: string], boolean>(),
  'reset-soul': call<[profile?: string, read?: string], string>(),
  'get-toolsets': call<[profile?: string], Toolset[]>(),
  'set-toolset-enabled': call<[toolset: string, enabled: boolean, profile?: string], boolean>(),
};
