/** The memory files as text, wherever they lie. An edit answers nothing when it changes nothing. */
import type { AgentMemory, MemoryEntry } from '../../shared/engine/memory.ts';
import { assertAsItWasRead } from '../engine-files/index.ts';

const ENTRY_DELIMITER = '\n§\n';
const DEFAULT_MEMORY_CHAR_LIMIT = 2200;
const DEFAULT_USER_CHAR_LIMIT = 1375;

/** `setting` reads a dotted key of the profile's `config.yaml`. */
export function memoryOfTexts(
  memory: string | undefined,
  user: string,
  setting: (key: string) => string | null | undefined,
): Omit<AgentMemory, 'stats'> {
  function limit(key: string, byDefault: number): number {
    const value = Number(setting(key));
    return Number.isSafeInteger(value) && value > 0 ? value : byDefault;
  }
  const content = memory ?? '';
  return {
    memory: {
      exists: memory !== undefined,
      content,
      entries: parseMemoryEntries(content),
      charCount: content.length,
      charLimit: limit('memory.memory_char_limit', DEFAULT_MEMORY_CHAR_LIMIT),
    },
    user: {
      content: user,
      charCount: user.length,
      charLimit: limit('memory.user_char_limit', DEFAULT_USER_CHAR_LIMIT),
    },
  };
}

/** The entries with their places in the file; an empty place has no entry, and its number is not given away. */
function parseMemoryEntries(text: string): MemoryEntry[] {
  return text
    .replaceAll('\r\n', '\n')
    .split(ENTRY_DELIMITER)
    .map((piece, index) => ({ index, content: piece.trim() }))
    .filter(({ content }) => content !== '');
}

function serializeEntries(entries: readonly Pick<MemoryEntry, 'content'>[]): string {
  return entries.map(({ content }) => content).join(ENTRY_DELIMITER);
}

export const memoryEntryAt = (text: string, index: number): string | undefined =>
  parseMemoryEntries(text).find((entry) => entry.index === index)?.content;

/** As they will be read back: a delimiter's sign in a first or last line would otherwise end up in a neighbour. */
const typedEntries = (content: string) => parseMemoryEntries(`\n${content.trim()}\n`);

export const withNewMemoryEntry = (text: string, content: string) =>
  withEntries(text, (entries) => [...entries, ...typedEntries(content)]);

/** No content takes the entry out. `read` is its text as the caller knows it. */
export function withMemoryEntry(text: string, index: number, content: string | undefined, read?: string) {
  assertAsItWasRead(memoryEntryAt(text, index), read);
  const replacement = content === undefined ? [] : typedEntries(content);
  return withEntries(text, (entries) => entries.flatMap((entry) => (entry.index === index ? replacement : [entry])));
}

function withEntries(text: string, change: (entries: MemoryEntry[]) => Pick<MemoryEntry, 'content'>[]) {
  const entries = parseMemoryEntries(text);
  const after = serializeEntries(change(entries));
  return after === serializeEntries(entries) ? undefined : after;
}
