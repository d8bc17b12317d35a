/** What an agent remembers, what it knows of the user, and the plugins that can remember for it. */

export { memoryHandlers } from './handlers.ts';
export { memoryEntryAt, memoryOfTexts, withMemoryEntry, withNewMemoryEntry } from './memory-text.ts';
