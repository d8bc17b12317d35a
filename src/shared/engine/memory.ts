export interface MemoryEntry {
  /** The entry's place in the memory file; there may be gaps. */
  index: number;
  content: string;
}

/** What the agent remembers, and what it knows of the user. */
export interface AgentMemory {
  memory: { exists: boolean; content: string; entries: MemoryEntry[]; charCount: number; charLimit: number };
  user: { content: string; charCount: number; charLimit: number };
  stats: { totalSessions: number; totalMessages: number };
}

/** The refusal of a write to memory or persona when the file no longer holds the text that the page had read. */
export const CHANGED_MEANWHILE = 'changed-meanwhile';

/** The key in `config.yaml` that names the external memory provider. */
export const MEMORY_PROVIDER_SETTING = 'memory.provider';
