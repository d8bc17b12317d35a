/** What the user types with a slash in front: which commands there are, their menu, and how they are carried out. */
export { createCatalogSource } from './catalog-source.ts';
export { type ParsedCommand, parseBackgroundCommand, parseDecision, parseSlashCommand } from './parse.ts';
export { createCommands } from './run.ts';
export { SlashMenu } from './slash-menu.tsx';
export type { CommandHost } from './types.ts';
