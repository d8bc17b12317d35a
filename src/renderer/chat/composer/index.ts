export { ChatInput, type ChatInputProps } from './chat-input.tsx';
export type { ComposerHandle } from './handle.ts';
