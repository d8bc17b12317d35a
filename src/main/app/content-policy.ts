/**
 * Builds the text of a Content Security Policy from a table of directives. Each row becomes its
 * name, its sources joined by spaces, and a semicolon. Loopback is listed apart with any port,
 * since https: and wss: don't cover plain http or ws.
 */
const LOOPBACK = ['http://127.0.0.1:*', 'ws://127.0.0.1:*', 'http://localhost:*', 'ws://localhost:*'];

/**
 * Keywords keep their inner single quotes; a bare self would be read as a host name.
 */
const DIRECTIVES: Record<string, string[]> = {
  'default-src': ["'self'"],
  'script-src': ["'self'", "'unsafe-inline'", "'wasm-unsafe-eval'"],
  'style-src': ["'self'", "'unsafe-inline'"],
  'img-src': ["'self'", 'data:', 'blob:', 'file:', 'https:'],
  'media-src': ["'self'", 'data:', 'blob:', 'file:', 'https:'],
  'connect-src': ["'self'", 'blob:', ...LOOPBACK, 'https:', 'wss:'],
  'font-src': ["'self'", 'data:'],
  'frame-src': ["'self'", 'https:', 'http://127.0.0.1:*', 'http://localhost:*'],
  'object-src': ["'none'"],
  'base-uri': ["'self'"],
};

/** What the page may load. Its own markup narrows the connections further; both hold. */
export const CONTENT_POLICY = Object.entries(DIRECTIVES)
  .map(([directive, sources]) => `${directive} ${sources.join(' ')};`)
  .join(' ');
