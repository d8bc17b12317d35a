/** A conversation as it is read: messages, tool steps and notes, in a list of any length. */
export type { RowActions } from './actions.ts';
export { createShownTranscript } from './earlier/sessions.ts';
export type { ChatScrollPosition } from './list/use-unit-window.ts';
export { ColouredCode } from './markdown/code-block.tsx';
export { AgentMarkdown } from './markdown/markdown.tsx';
export { DocumentFolderContext } from './markdown/markdown-block.tsx';
export { type TranscriptHandle, TranscriptView } from './transcript-view.tsx';
