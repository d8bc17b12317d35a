/** What goes to the clipboard: texts with their structure, without their look. */
export { copyWithoutLook } from './selected.ts';
