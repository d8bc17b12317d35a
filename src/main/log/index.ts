export { appendDesktopLog, installDesktopLogCapture, type LogLevel } from './desktop-log.ts';
export { maskSecrets } from './mask-secrets.ts';
