/** Who starts a program gives it the proxy, or says here that it needs none: a forgotten one fails only at some companies. */

/** These look at this machine, change it, or begin Quorvel itself; the last two go by settings of their own. */
const WITHOUT_PROXY = [
  'boxes/discovery/default-route.ts',
  'boxes/packages/prepare.ts',
  'cloud/owner-key.ts',
  'dashboard/leftover.ts',
  'engine-patch/local.ts',
  'fallbacks/host.ts',
  'gateway/org-capability.ts',
  'install/administrator/sudo.ts',
  'install/attempt-log/windows-privacy.ts',
  'install/lockers/machine.ts',
  'install/replacement/venv-blockers.ts',
  'install/self-check/probe.ts',
  'legacy-login/exchange.ts',
  'processes/process-table.ts',
  'processes/run-probe.ts',
  'processes/windows-kill.ts',
  'updater/package-manager.ts',
  'updater/windows-restart.ts',
  'voice/bench/samples.ts',
  'voice/local/recognition.ts',
  'project-files/terminal.ts',
  'remote/ssh/line/processes.ts',
].map((file) => `main/${file}`);

const STARTS = /^import \{[^}]*\b(?<!type )(?:spawn|exec|execFile|fork)(?:Sync)?\b[^}]*\} from 'node:child_process'/m;
/** Under a name of its own, where one can't see what is used of it. */
const HAS_ALL = /^import (?:\* as )?\w+ from 'node:child_process'|\bimport\('node:child_process'\)/m;
const COMPLETES = /\b(?:environmentFinisher|FinishEnvironment|prepareProfileForStart)\b/;

/** Why this file of `src` may not start programs as it does; undefined when it may. */
export function programFault(file: string, text: string): string | undefined {
  const starts = STARTS.test(text) || HAS_ALL.test(text);
  if (!file.startsWith('main/') || !starts || COMPLETES.test(text) || WITHOUT_PROXY.includes(file)) return;
  return 'starts a program without a proxy: complete its environment with environmentFinisher, or list it in scripts/imports/programs.ts';
}
