export { flushSessionCaches } from './cache-file.ts';
export { createCachedSessions } from './cached-sessions.ts';
export { listSessions } from './list.ts';
export { createSessionSearch } from './search.ts';
