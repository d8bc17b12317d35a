export { appendDesktopLog, installDesktopLogCapture, type LogLevel } from './desktop-log.ts';
