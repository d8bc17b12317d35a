export { ChatInput, type ChatInputProps, type CommandMenuPlace } from './chat-input.tsx';
export type { ContextUsage } from './context-gauge.tsx';
export type { ComposerHandle } from './handle.ts';
export { readinessText } from './readiness-text.ts';
