/**
 * Who may end a process. Whoever wants an engine renewed goes to `main/engine-renewal`, which asks it first: a forgotten
 * question cuts off somebody's work.
 */

const OWNERS = /^main\/(?:gateway|dashboard|engine-renewal|processes)\//;

const MAY_END = [
  // The user has asked for it, and was told what would be lost.
  'app/channels.ts', // an agent is deleted
  'app/engine-runtimes.ts', // the engine is replaced, or a backup imported
  'app/quit-steps.ts',
  'messaging/local.ts', // somebody may no longer give orders
  'model-switch/credentials.ts', // the API's own key is another one
  'root-switch/index.ts', // the account changes
  'root-switch/retirement/parts.ts',
  // It asks by itself.
  'boxes/controller/admission.ts',
  // What they have started themselves.
  'chat-runs/transports/command-line.ts',
  'install/installer/run-install.ts',
  'mcp/command.ts',
  'office/program.ts',
].map((file) => `main/${file}`);

const ENDS =
  /\b(?:stopGatewayAndWait(?:Result)?|stopGatewayForGood|queueGatewayStop|restartGateway|whenGatewaysGiveWay|stopDashboard(?:AndKillWorkers)?|stopAllDashboards|stopPrivateServer|endProcessTrees)\b/;

/** Why this file of `src` may not name what it names; undefined when it may. */
export function endFault(file: string, text: string): string | undefined {
  const found = ENDS.exec(text)?.[0];
  if (!found && MAY_END.includes(file)) return 'ends no process any more: strike it out of scripts/imports/ends.ts';
  if (!file.startsWith('main/') || !found || OWNERS.test(file) || MAY_END.includes(file)) return;
  return `ends a process by ${found}: have it renewed once it is idle (main/engine-renewal), or list the file in scripts/imports/ends.ts`;
}
