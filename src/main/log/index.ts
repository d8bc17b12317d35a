export { appendDesktopLog, installDesktopLogCapture } from './desktop-log.ts';
export { maskSecrets } from './mask-secrets.ts';
