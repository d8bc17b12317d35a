/** What goes to the clipboard: texts with their structure, without their look. */
export { type Copied, copiedAsTyped, copiedParts, copiedTogether, putOnClipboard } from './copied.ts';
export { element, type Part } from './parts.ts';
export { copiedSelection, copyWithoutLook } from './selected.ts';
