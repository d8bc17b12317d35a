/*
 * Brings the `mcp_servers` entries of one profile's settings in line with what a box's hello
 * offers. `planServices` first removes owned entries that the hello no longer names, then takes
 * the servers in turn: `decide`, with `decideLocal` for packages, answers with an entry to write,
 * a code or a pending service. The config session and the binding are both changed in place, so
 * each server is judged on what the earlier ones have left. What couldn't be written goes back to
 * the caller as issues and pending services.
 */
import type { ManagedBinding } from '../../box-manifest/index.ts';
import type { YamlSession } from '../../shared-files/index.ts';
import { type BoxMcpServer, ENGINE_PYTHON, type LocalMcpServer, oddServers, parseMcp } from '../wire/mcp-servers.ts';
import { ENTRY_INVALID } from '../wire/odd-entries.ts';
import { isAbsoluteAnywhere, isServiceKeyTaken, serviceKey } from './entries.ts';
import type { ManagedPlan, PendingService, PlannerInput, PreparedMcpPackage } from './types.ts';

type Decision = { entry: object } | { code: string } | { pending: PendingService };
type LeftOut = Pick<ManagedPlan, 'issues' | 'pending'>;

/** Brings `mcp_servers` and its owner records in line with the hello, and answers what it had to leave as it was. */
export function planServices(
  config: YamlSession,
  binding: ManagedBinding,
  serial: string,
  input: PlannerInput,
): LeftOut {
  const left: LeftOut = { issues: [], pending: [] };
  // A missing key leaves each owned entry in place, while a list that parses to no servers and
  // holds no odd names removes them all.
  if (!Object.hasOwn(input.hello, 'mcpServers')) return left;
  const servers = readableList(input.hello.mcpServers);
  // Returns before the removal below: from a list that can't be read, nobody can tell which
  // services are gone.
  if (!servers) return { ...left, issues: [{ kind: 'mcp', key: 'mcp_servers', code: 'mcp-config-failed' }] };

  // Odd entries with a name still count as offered, so an owned entry of that name is kept and
  // only gets an issue. Those without a key drop out here, since `flatMap` flattens the empty
  // list.
  const odd = oddServers(input.hello.mcpServers).flatMap(({ key }) => key ?? []);
  const names = new Set([...servers.map(({ name }) => name), ...odd]);
  left.issues.push(
    ...odd.map((name) => ({ kind: 'mcp' as const, key: serviceKey(binding, name), code: ENTRY_INVALID })),
  );
  const listed = binding.mcpServers.filter((owner) => names.has(owner.name));
  // Goes by the owner records alone, so an entry under `mcp_servers` that has no record is not
  // touched.
  for (const owner of binding.mcpServers) if (!listed.includes(owner)) config.remove(['mcp_servers', owner.key]);
  binding.mcpServers = listed;

  for (const server of servers) {
    const { name } = server;
    const key = serviceKey(binding, name);
    const decision = decide(server, isServiceKeyTaken(config, binding, name), serial, input);
    if ('code' in decision) left.issues.push({ kind: 'mcp', key, code: decision.code });
    else if ('pending' in decision) left.pending.push(decision.pending);
    else {
      config.set(['mcp_servers', key], decision.entry);
      // Replaces the record of this name rather than adding a second one: with owners a and b,
      // writing a leaves b, a.
      const others = binding.mcpServers.filter((owner) => owner.name !== name);
      binding.mcpServers = [...others, { key, boxSerialNumber: serial, name, secretEnv: server.secretEnv }];
    }
  }
  return left;
}

function readableList(raw: unknown): BoxMcpServer[] | undefined {
  try {
    return parseMcp(raw);
  } catch {
    // The models of the same hello are still worth having.
    return undefined;
  }
}

/**
 * The order of the checks decides which answer a server gets when several apply: a deferral hides
 * a conflict, and a conflict hides missing secrets.
 */
function decide(server: BoxMcpServer, isKeyTaken: boolean, serial: string, input: PlannerInput): Decision {
  const { name, secretEnv } = server;
  const deferral = input.deferredMcp?.find((it) => it.name === name);
  if (deferral) return { code: deferral.code };
  if (isKeyTaken) return { code: 'mcp-config-conflict' };
  if (server.type === 'local' && server.command !== ENGINE_PYTHON) return { code: 'mcp-config-failed' };
  // A server without secrets passes, as `every` holds for an empty list. With secrets but no
  // `readySecrets`, it waits.
  if (!secretEnv.every((variable) => input.readySecrets?.includes(variable))) {
    const revision = input.hello.mcpSecretsRevision;
    return {
      pending: { name, kind: 'secrets', variables: secretEnv, ...(typeof revision === 'string' && { revision }) },
    };
  }
  if (server.type === 'remote') return { entry: { url: server.url, headers: server.headers } };
  // Both serial and name must match, or a package prepared for another box could run under the
  // same service name.
  const prepared = input.prepared?.find((it) => it.boxSerialNumber === serial && it.name === name);
  return prepared ? decideLocal(server, prepared) : { pending: { name, kind: 'package-runtime' } };
}

function decideLocal(
  { args, env, secretEnv, requires, package: published }: LocalMcpServer,
  prepared: PreparedMcpPackage,
): Decision {
  const { pythonPath, packageDir, imported, package: cached } = prepared;
  if (
    !cached.verified ||
    (['version', 'sha256', 'bytes'] as const).some((field) => cached[field] !== published[field])
  ) {
    console.warn('[intranet-mcp-package]', JSON.stringify({ stage: 'prepared-match', category: 'metadata-mismatch' }));
    return { code: 'mcp-package-invalid' };
  }
  if (!requires.every((module) => imported.includes(module))) return { code: 'mcp-runtime-missing' };

  // The entry below sets PYTHONPATH last, so a different value, or a secret of that name, would be
  // silently overwritten. Such a server is refused instead.
  const runsItsPackage = (env.PYTHONPATH ?? packageDir) === packageDir && !secretEnv.includes('PYTHONPATH');
  // `env` is spread over the placeholders below, so a literal there would win and end up in the
  // settings. For the secret TOKEN, `${TOKEN}` or `${env:TOKEN}` passes and `abc` is refused.
  const keepsSecretsOut = secretEnv.every(
    (name) => !Object.hasOwn(env, name) || referencesOf(name).includes(env[name] ?? ''),
  );
  if (![pythonPath, packageDir].every(isAbsoluteAnywhere) || !runsItsPackage || !keepsSecretsOut) {
    return { code: 'mcp-config-failed' };
  }
  const secrets = Object.fromEntries(secretEnv.map((name) => [name, `\${${name}}`]));
  // Without -B, Python would write compiled files into the verified package.
  return { entry: { command: pythonPath, args: ['-B', ...args], env: { ...secrets, ...env, PYTHONPATH: packageDir } } };
}

/** The ways in which a setting takes its value from `.env`. */
export const referencesOf = (variable: string) => [`\${${variable}}`, `\${env:${variable}}`];
