import { randomBytes } from 'node:crypto';
import { closeSync, fsyncSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { type AttemptFolders, folderIdentity, makeAttemptFolder, PrivateLogFailure } from './private-folder.ts';
import { fixedCause, vetTarget } from './vetting.ts';
import { createWindowsPrivacy, type WindowsPrivacy } from './windows-privacy.ts';

const MAX_LOG = 262_144;
const OUTPUT_RESERVE = 8192;
const TERMINAL_RESERVE = 2048;
const PREPARE_MS = 5000;

const windowsPrivacy = createWindowsPrivacy();

export interface InstallLogOptions {
  logRoot: string;
  operation: 'install' | 'update';
  /** The engine ref that is being installed. */
  target: string;
  /** Told once, with a cause word, when the log can't be kept; the run goes on without it. */
  onIncomplete?: (cause: string) => void;
}

export interface Attempt {
  /** Expects vetted fields. Never throws. */
  event(name: string, fields?: Record<string, unknown>): void;
  /** Resolves once the file is closed. */
  finish(result: 'success' | 'error', error?: unknown): Promise<void>;
}

/** Keeps the record of one attempt in a file that only the current user can read. No failure of it reaches the run. */
export function openAttempt(
  options: InstallLogOptions,
  platform: NodeJS.Platform = process.platform,
  privacy: WindowsPrivacy = windowsPrivacy,
): Attempt {
  const attemptId = randomBytes(12).toString('hex');
  const started = performance.now();
  const target = vetTarget(options.target);
  let state: 'open' | 'closed' | 'incomplete' = 'open';
  let file: number | undefined;
  let waiting: string[] = []; // records of a Windows attempt whose folder isn't private yet
  let ready = Promise.resolve();
  let childOutcome: Record<string, unknown> = {};
  let truncated = false;
  let [bytes, seq] = [0, 0];

  function fail(cause: string): void {
    if (state === 'incomplete') return;
    state = 'incomplete';
    waiting = [];
    try {
      options.onIncomplete?.(cause);
    } catch {
      // Whoever can't take the news still gets an installation.
    }
    console.warn(`[backend-install-log] ${attemptId} logging-incomplete cause=${cause}`);
  }

  /** Runs a step; its failure ends the log. */
  function attempt(step: () => void): void {
    try {
      step();
    } catch (error) {
      fail(error instanceof PrivateLogFailure ? error.cause : 'log-io');
    }
  }

  function write(name: string, fields: Record<string, unknown>, limit: number): boolean {
    seq += 1;
    const about = { schemaVersion: 1, attemptId, seq, ts: new Date().toISOString() };
    const elapsedMs = Math.max(0, Math.round(performance.now() - started));
    const record = { ...about, elapsedMs, operation: options.operation, target, event: name, ...fields };
    const line = `${JSON.stringify(record)}\n`;
    const size = Buffer.byteLength(line);
    if (bytes + size > limit) return false;
    bytes += size;
    if (file === undefined) waiting.push(line);
    else persist(line);
    return true;
  }

  function persist(line: string): void {
    attempt(() => {
      const content = Buffer.from(line);
      for (let done = 0; done < content.length; ) {
        const written = writeSync(file as number, content, done);
        if (written === 0) throw new PrivateLogFailure('log-io');
        done += written;
      }
    });
  }

  function event(name: string, fields: Record<string, unknown> = {}): void {
    if (state !== 'open') return;
    if (name === 'exit') childOutcome = fields;
    if (truncated && name === 'output') return;
    const reserve = name === 'output' ? OUTPUT_RESERVE : TERMINAL_RESERVE;
    if (write(name, fields, MAX_LOG - reserve) || truncated) return;
    truncated = true;
    write('truncated', { cause: 'size-limit' }, MAX_LOG);
  }

  function openFile(folders: AttemptFolders): void {
    file = openSync(join(folders.attempt, 'attempt.jsonl'), 'wx', 0o600);
    for (const line of waiting.splice(0)) if (state !== 'incomplete') persist(line);
  }

  /** Nothing reaches the disk before the folder is proved to be ours alone, and still the same one. */
  async function prepareOnWindows(folders: AttemptFolders): Promise<void> {
    const identities = () => [
      folderIdentity(folders.logRoot, true),
      folderIdentity(folders.all, false),
      folderIdentity(folders.attempt, false),
    ];
    const before = identities();
    await privacy.makePrivate(folders.attempt, folders.created, started + PREPARE_MS);
    if (identities().some((identity, index) => identity !== before[index]))
      throw new PrivateLogFailure('log-object-changed');
    openFile(folders);
  }

  attempt(() => {
    if (platform === 'win32' && privacy.busy()) throw new PrivateLogFailure('native-busy');
    const folders = makeAttemptFolder(options.logRoot, platform);
    if (platform !== 'win32') return openFile(folders);
    ready = prepareOnWindows(folders).catch((error) =>
      fail(error instanceof PrivateLogFailure ? error.cause : 'log-io'),
    );
  });
  event('begin');

  return {
    event,
    async finish(result, error) {
      if (state === 'closed') return;
      const cause = result === 'error' ? { cause: fixedCause(error) } : {};
      if (state === 'open') {
        write('terminal', { result, ...childOutcome, ...cause }, MAX_LOG);
        state = 'closed';
      }
      await ready;
      if (file === undefined) return;
      const open = file;
      file = undefined;
      attempt(() => {
        try {
          fsyncSync(open);
        } finally {
          closeSync(open);
        }
      });
    },
  };
}
