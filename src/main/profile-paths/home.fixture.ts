import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, vi } from 'vitest';

/** A new engine home for each test of the file that calls this. */
export function useTestHome() {
  let home = '';
  beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'quorvel-home-'));
    vi.stubEnv('OSTREL_HOME', home);
    vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, force: true });
  });
  return {
    path: (...names: string[]) => join(home, ...names),
    read: (name: string) => readFileSync(join(home, name), 'utf8'),
    write(name: string, text: string | Buffer) {
      mkdirSync(dirname(join(home, name)), { recursive: true });
      writeFileSync(join(home, name), text);
    },
  };
}
