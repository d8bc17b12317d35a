/*
 * Runs the pairing program once, gathers all it prints and turns the last line into a checked
 * record, with the program's end racing a time limit.
 */
import { fieldsOf } from '../../shared/record.ts';
import { COMMAND_LIMIT_MS } from '../engine-files/index.ts';
import { normalizeProfileName } from '../profile-paths/index.ts';
import { parseJson } from '../shared-files/index.ts';
import type { StartRunner } from './runner.ts';

/** The runner's reply, which is its last line; rejects for all but a success. */
export async function runPairing(
  start: StartRunner,
  words: string[],
  profile?: string,
): Promise<Record<string, unknown>> {
  const name = normalizeProfileName(profile);
  let output = '';
  const runner = start('pairing', [...words, ...(name ? ['--profile', name] : [])], name, (text) => {
    output += text;
  });
  const late = Promise.withResolvers<never>();
  const watchdog = setTimeout(() => {
    late.reject(new Error('pairing runner timed out'));
    runner.end();
  }, COMMAND_LIMIT_MS);
  // The exit code isn't looked at, since the last line alone decides below. Without the clearing,
  // the timer would outlive a finished run and call `end` on a runner that is long done.
  await Promise.race([runner.closed, late.promise]).finally(() => clearTimeout(watchdog));

  const line = output.trim().split('\n').at(-1)?.trim();
  if (!line) throw new Error('pairing runner produced no output');
  const parsed = parseJson(line);
  if (parsed === undefined) throw new Error(`pairing runner produced non-JSON output: ${line}`);
  const reply = fieldsOf(parsed);
  if (reply.ok !== true) throw new Error(String(reply.error ?? 'pairing runner failed'));
  return reply;
}
