/**
 * A conversation as it is read: messages, tool steps and notes, in a list of any length.
 *
 * - Of a long one only a part is drawn (`list/span.ts`).
 * - What a row must remember goes into `useToolDisclosure`, not into its own state: it goes when it is out of sight.
 * - Markdown that is too long or too tangled to read in time stands as it was written.
 */
export type { RowActions } from './actions.ts';
export { createShownTranscript } from './earlier/sessions.ts';
export type { ChatScrollPosition } from './list/use-unit-window.ts';
export { ColouredCode } from './markdown/code-block.tsx';
export { AgentMarkdown } from './markdown/markdown.tsx';
export { DocumentFolderContext } from './markdown/markdown-block.tsx';
export { type TranscriptHandle, TranscriptView } from './transcript-view.tsx';
