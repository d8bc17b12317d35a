/**
 * What goes to the clipboard: texts with their structure, without their look.
 *
 * - It goes there twice, as HTML and as plain text.
 * - An answer is copied as it is shown, not as the Markdown that it was written in.
 */
export { type Copied, copiedAsTyped, copiedParts, copiedTogether, putOnClipboard } from './copied.ts';
export { element, type Part } from './parts.ts';
export { copiedSelection, copyWithoutLook } from './selected.ts';
