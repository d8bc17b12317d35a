import { type ChildProcess, spawn } from 'node:child_process';
import { OAUTH_LOGIN_PROVIDERS } from '../../shared/models/providers.ts';
import {
  engineEnvironment,
  environmentFinisher,
  type FinishEnvironment,
  ostrelCliArgs,
  profileArgs,
  stripAnsi,
  untilCommandEnds,
} from '../engine-files/index.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../processes/index.ts';
import { enginePaths } from '../profile-paths/index.ts';

type ProviderSignInResult = { success: true } | { success: false; error: string };

const LAST_OUTPUT_MS = 300;
const CANCELLED = 'Sign-in cancelled.';

/** Signs in to model providers through the engine's own command; one at a time. */
export function createProviderSignIn() {
  let active: ChildProcess | undefined;
  /** The one whose command is about to start. */
  let beginning: object | undefined;
  const failed = (error: string): ProviderSignInResult => ({ success: false, error });

  /** Hands on what the command prints, and resolves when it ends. Never rejects. */
  async function runOstrelAuthLogin(
    provider: string,
    emit: (output: string) => void,
    profile = '',
  ): Promise<ProviderSignInResult> {
    if (!OAUTH_LOGIN_PROVIDERS.includes(provider)) return failed(`Unsupported OAuth provider: ${provider}`);
    if (active || beginning) return failed('Another sign-in is already in progress.');
    const own = {};
    beginning = own;
    const finish = await environmentFinisher(profile);
    if (beginning !== own) return failed(CANCELLED);
    beginning = undefined;
    return untilCommandEnds(run(provider, emit, profile, finish));
  }

  async function run(
    provider: string,
    emit: (output: string) => void,
    profile: string,
    finish: FinishEnvironment,
  ): Promise<ProviderSignInResult> {
    let proc: ChildProcess;
    try {
      const words = [...profileArgs(profile), 'auth', 'add', provider, '--type', 'oauth'];
      proc = spawn(enginePaths.OSTREL_PYTHON, ostrelCliArgs(words), {
        ...HIDDEN_SUBPROCESS_OPTIONS,
        cwd: enginePaths.OSTREL_REPO,
        env: finish({ ...engineEnvironment(), PYTHONUNBUFFERED: '1', TERM: 'dumb' }),
        stdio: ['ignore', 'pipe', 'pipe'],
      });
    } catch (error) {
      return failed(error instanceof Error ? error.message : String(error));
    }
    active = proc;
    const cancel = () => void proc.kill();
    process.once('exit', cancel); // else it would wait for the user for minutes, and tell nobody
    for (const stream of [proc.stdout, proc.stderr]) {
      stream?.setEncoding('utf8').on('data', (chunk: string) => {
        if (active === proc) emit(stripAnsi(chunk));
      });
    }
    return new Promise((resolve) => {
      const end = (error?: string) => {
        process.off('exit', cancel);
        if (active === proc) active = undefined;
        resolve(error === undefined ? { success: true } : { success: false, error });
      };
      proc.once('error', (error) => end(`Failed to start sign-in: ${error.message}`));
      proc.once('exit', (code, signal) => {
        const finish = () => {
          if (signal) end(CANCELLED);
          else end(code === 0 ? undefined : `Sign-in exited with code ${code}.`);
        };
        // "close" comes after the last output, but a browser that the command opened may hold the output for hours.
        proc.once('close', finish);
        setTimeout(finish, LAST_OUTPUT_MS);
      });
    });
  }

  /** True when a running sign-in was told to end. */
  function cancelOstrelAuthLogin(): boolean {
    const isRunning = Boolean(active ?? beginning);
    active?.kill();
    beginning = undefined;
    return isRunning;
  }

  return { runOstrelAuthLogin, cancelOstrelAuthLogin };
}

/** Where to sign in, and with what code, once the output so far holds both to their ends. */
export function detectDeviceCode(output: string): { url: string; code: string } | undefined {
  const url = /Open this URL in your browser:[^\S\r\n]*\r?\n[^\S\r\n]*(https:\/\/\S+)\s/.exec(output)?.[1];
  const code = /Enter this code:[^\S\r\n]*\r?\n[^\S\r\n]*(\S+)\s/.exec(output)?.[1];
  return url && code ? { url, code } : undefined;
}
