/*
 * Runs at most one preparation at a time as a child process and derives readiness from its outcome
 * and from what lies on the disk. A start first claims its place, waits for the environment and
 * then spawns; the child's end sets the outcome. This state belongs to one call of
 * createSpeechPreparation, so two instances know nothing of each other.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { LocalSpeechReason } from '../../../shared/voice/local-speech.ts';
import { environmentFinisher, getEnhancedPath } from '../../engine-files/index.ts';
import { enginePaths, profileOrActive } from '../../profile-paths/index.ts';
import { preparationScript, previouslyInstalled, recogniserPresent, supported } from './components.ts';

const KEPT_ERRORS = 2048;
/**
 * Takes a word and, where there is one, a three-digit number, such as "download" and "503".
 */
const FAILURE = /sensevoice preparation failed: ([A-Za-z]+) *(\d{3})?/;

interface PreparationDeps {
  /** Such as "darwin-arm64". */
  platformKey: string;
  isOnline(): boolean;
}

/** Has the engine fetch its speech components, and knows whether speech can be recognised. */
export function createSpeechPreparation({ platformKey, isOnline }: PreparationDeps) {
  const windows = platformKey.startsWith('win32');
  let preparation: ChildProcess | undefined;
  /** The one that is about to start. */
  let beginning: object | undefined;
  let outcome: 'pending' | 'ready' | 'failed' = 'pending';

  /** Returns at once. */
  function prepareLocalSpeech(): void {
    if (!supported(platformKey) || !isOnline() || preparation || beginning) return;
    if (!existsSync(enginePaths.OSTREL_PYTHON) || !existsSync(preparationScript())) return;
    outcome = 'pending';
    // A fresh object for each attempt: if a cancellation, or a cancellation and a new start, came
    // during the wait, the comparison below fails and the old attempt spawns nothing.
    const own = {};
    beginning = own;
    void environmentFinisher(profileOrActive()).then((finish) => {
      if (beginning !== own) return;
      beginning = undefined;
      start(finish({ ...process.env, PATH: getEnhancedPath() }));
    });
  }

  function start(env: NodeJS.ProcessEnv): void {
    const { OSTREL_PYTHON, INSTALL_HOME } = enginePaths;
    // Detached, the child leads a process group whose id is its own pid, which lets the
    // cancellation reach its descendants too.
    const child = spawn(
      OSTREL_PYTHON,
      ['-I', '-B', preparationScript(), '--home', INSTALL_HOME, '--platform', platformKey],
      {
        env,
        stdio: ['ignore', 'ignore', 'pipe'],
        windowsHide: true,
        detached: !windows,
      },
    );
    preparation = child;

    let errors = '';
    child.stderr?.setEncoding('utf8').on('data', (text) => {
      errors = (errors + text).slice(-KEPT_ERRORS);
    });
    const finish = (succeeded: boolean) => {
      // A cancellation lets go of the child first, so its end isn't recorded as a failure. It also
      // makes only the first of "error" and "close" count.
      if (preparation !== child) return;
      preparation = undefined;
      outcome = succeeded ? 'ready' : 'failed';
      // Only the word and the number: the rest may hold addresses and paths.
      const [, word = 'worker-exit', number = ''] = FAILURE.exec(errors) ?? [];
      if (!succeeded) console.warn('[sensevoice] preparation failed', word, number);
    };
    child.on('error', () => finish(false));
    // "close" comes after stderr has ended, so the whole message is there to be searched. A child
    // killed by a signal has the code null and counts as failed.
    child.on('close', (code) => finish(code === 0));
  }

  /** Ends the preparation with all that it started. Never rejects. */
  async function cancelLocalSpeechPreparation(): Promise<void> {
    const child = preparation;
    preparation = undefined;
    beginning = undefined;
    outcome = 'pending';
    // Nothing is signalled if the child never started or has already ended, as its pid may belong
    // to another process by then.
    if (!child?.pid || child.exitCode !== null || child.signalCode !== null) return;
    try {
      // The minus sign addresses the whole group instead of the one process.
      if (windows) await taskkill(child.pid);
      else process.kill(-child.pid, 'SIGTERM');
    } catch {
      child.kill(); // its group can't be reached: then at least itself
    }
  }

  async function localSpeechReadiness(): Promise<LocalSpeechReason | null> {
    if (!supported(platformKey)) return 'unsupported';
    // "ready" spares a preparation of this run the marker, but the files themselves are still
    // checked below.
    if (isOnline() && !(await previouslyInstalled(platformKey)) && outcome !== 'ready')
      return outcome === 'failed' ? 'downloadFailed' : 'preparing';
    return recogniserPresent() ? null : 'missing';
  }

  return { prepareLocalSpeech, cancelLocalSpeechPreparation, localSpeechReadiness };
}

function taskkill(pid: number): Promise<void> {
  return new Promise((resolve, reject) => {
    // /T takes the child processes along and /F forces the end. After 2.5 seconds the call
    // rejects, and the caller kills the child alone.
    const words = ['/F', '/T', '/PID', String(pid)];
    execFile('taskkill.exe', words, { windowsHide: true, timeout: 2500 }, (error) =>
      error ? reject(error) : resolve(),
    );
  });
}
