export { ChatInput, type CommandMenuPlace } from './chat-input.tsx';
export type { ComposerHandle } from './handle.ts';
export { readinessText } from './readiness-text.ts';
