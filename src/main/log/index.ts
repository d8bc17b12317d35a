export { appendDesktopLog, installDesktopLogCapture } from './desktop-log.ts';
