import { spawn } from 'node:child_process';

/**
 * Opens what another program has given to our browser in the user's own profile, where it belongs: for macOS all
 * instances of a program are one, and a clicked link may reach ours.
 */
export function handToUsersBrowser(program: string, address: string): void {
  const words = /^https?:/i.test(address) ? [address] : [];
  const started = spawn(program, words, { detached: true, stdio: 'ignore' });
  started.on('error', (error) => console.warn('[platform] A link from elsewhere was not opened:', error.message));
  started.unref();
}
