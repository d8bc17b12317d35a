/*
 * Reaches the jobs of a remote engine, either by HTTP through the tunnel or by commands over the
 * SSH line. Runs go by command in both cases.
 */
import { profileArgs } from '../engine-files/index.ts';
import { remoteRequestJson, sshHost, sshRunEngine } from '../remote/index.ts';
import { commandRoad } from './command-road.ts';
import { type AskEngine, httpRoad } from './http-road.ts';
import { orInDoubt, orUnheard } from './in-doubt.ts';
import type { CronRoad } from './road.ts';

export function throughTunnel(profile?: string): AskEngine {
  const { gateways } = sshHost();
  // The target is asked for at each request, not once when the road is made.
  return async (path, options) => remoteRequestJson(await gateways.target(profile), path, options);
}

/** The default profile's jobs go through the tunnel; but only the command line can tell how a run has ended. */
export async function sshRoad(profile?: string): Promise<CronRoad> {
  const { line, gateways } = sshHost();
  const named = profileArgs(profile);
  const commands = commandRoad({
    name: 'SSH',
    run: (words, timeoutMs) => sshRunEngine(line, [...named, ...words], timeoutMs),
  });
  const run = (jobId: string) => orUnheard(commands.run(jobId));
  // A named profile takes the command line at once, without asking about its gateway; the default
  // one does so only while its gateway is stopped.
  if (named.length > 0 || (await gateways.isStopped(profile)))
    return { ...commands, run, create: (job) => orInDoubt(commands.create(job)) };
  return { ...httpRoad(throughTunnel(profile)), run };
}
