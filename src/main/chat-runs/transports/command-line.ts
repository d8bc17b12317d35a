/*
 * Runs one turn as a child process of the engine's command line. The prompt goes in by standard
 * input, events come back as one JSON object a line, and the end of standard error is kept to
 * explain a failure. Profile, environment and secrets are prepared before the start. The turn is
 * settled only after the process has closed, from three things: whether it was stopped, its last
 * end event, and its exit.
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { EngineEvent } from '../../../shared/chat/tool-event.ts';
import { addCommandSecrets, ostrelCliArgs, prepareProfileForStart } from '../../engine-files/index.ts';
import { assertProfileRuntimeStartAllowed, redactInstallerText } from '../../engine-state/index.ts';
import { gatewayCliCommandArgs, turnCommandEnvironment } from '../../gateway/index.ts';
import { keepKeysFromStrangers } from '../../model-library/index.ts';
import { endProcessTrees, HIDDEN_SUBPROCESS_OPTIONS } from '../../processes/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { parseJson } from '../../shared-files/index.ts';
import { type ChatStreamCallbacks, type Turn, TurnFailure } from '../turn.ts';
import { composeText, imagesOf } from '../user-content.ts';
import { followEngineEvents } from './engine-events.ts';

/** Carries a turn by a process of its own. It takes text only, and nobody can answer its questions. */
export async function sendMessageViaCli(turn: Turn, callbacks: ChatStreamCallbacks): Promise<void> {
  const { profile, signal } = turn;
  // Checked here too, since a turn with the default model also comes this way when the gateway
  // doesn't start.
  if (imagesOf(turn.attachments).length > 0) throw new Error('images-require-gateway');
  const finish = await prepareProfileForStart(profile);
  keepKeysFromStrangers(profile);
  // The preparation was waited for. Nothing is awaited between here and the abort listener, so a
  // stop is noticed either before the start or by the listener.
  if (signal.aborted) return;
  assertProfileRuntimeStartAllowed(profile);
  // Python holds back output to a pipe until its buffer is full; unbuffered, each piece of the
  // answer arrives when it is written.
  const env = { ...turnCommandEnvironment(profile, turn.override), PYTHONUNBUFFERED: '1' };
  addCommandSecrets(env, profile);
  const options = { ...HIDDEN_SUBPROCESS_OPTIONS, cwd: enginePaths.OSTREL_REPO, env: finish(env) };
  const proc = spawn(enginePaths.OSTREL_PYTHON, ostrelCliArgs(gatewayCliCommandArgs(profile, askWords(turn))), options);

  let complaint = '';
  // Only the last 2000 characters are kept, so a talkative process can't fill the memory.
  proc.stderr.setEncoding('utf8').on('data', (text) => (complaint = (complaint + text).slice(-2000)));
  // Takes the place of the collected output when the process can't be started. Without a listener
  // this event would be thrown.
  proc.on('error', ({ message }) => (complaint = message));
  // Listened for before the output is read, as the process may close while the loop below is still
  // busy. The signal's name comes before the code, which is null after a kill.
  const closed = new Promise((resolve) => proc.once('close', (code, by) => resolve(by ?? code)));
  // On the input, not among the arguments, which every user of the machine can read.
  proc.stdin.on('error', () => {}).end(composeText(turn.message, turn.attachments)); // its exit tells why

  // Shared by the abort and the handle: a second call gets the first one's promise. That it is set
  // also tells the end of the turn that the exit was wanted.
  let stopped: Promise<{ clean: boolean }> | undefined;
  const stop = () =>
    (stopped ??= endProcessTrees(
      () => (proc.pid && proc.exitCode === null && proc.signalCode === null ? [proc.pid] : []),
      () => proc.kill(),
    ));
  signal.addEventListener('abort', stop);
  callbacks.onHandle({ stopForClose: async () => (await stop()).clean });

  const hear = followEngineEvents(callbacks);
  let end: ReturnType<typeof hear>;
  for await (const line of createInterface({ input: proc.stdout })) {
    const event = parseJson(line) as EngineEvent | null | undefined;
    // Lines that aren't events, such as a library's own output, are skipped.
    if (typeof event?.type !== 'string') continue;
    if (event.session_id) callbacks.onSessionStarted(event.session_id);
    // Events after the end answer undefined and must not wipe it out.
    end = hear(event) ?? end;
  }
  const exit = await closed;
  signal.removeEventListener('abort', stop);
  // A finished answer counts whatever the exit code is.
  if (stopped || (end && !end.error)) return;
  // The last line is used because a Python traceback names its exception there. It is redacted, as
  // it is shown to the user.
  const lastWords = redactInstallerText(complaint.trim().split('\n').at(-1) ?? '');
  throw new TurnFailure(end?.error || lastWords || `The engine ended without an answer (${exit})`);
}

/** With "=", so that no value is ever taken for an option. */
function askWords({ resumeSessionId, override }: Turn): string[] {
  const options = {
    'session-id': resumeSessionId,
    provider: override?.provider,
    model: override?.model,
    'base-url': override?.baseUrl,
    'api-mode': override?.apiMode,
  };
  // Empty and absent values leave no word at all: a model "small" alone gives "ask" and
  // "--model=small".
  return ['ask', ...Object.entries(options).flatMap(([name, value]) => (value ? `--${name}=${value}` : []))];
}
