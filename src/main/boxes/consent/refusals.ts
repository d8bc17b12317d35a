/** What no yes can allow a box: the user's own keys, and a hand in how programs run. */
import { isSteeringVariable } from '../../../shared/engine/steering-variables.ts';
import { isModelKey } from '../../../shared/models/provider-keys.ts';
import type { ManagedBinding } from '../../box-manifest/index.ts';
import { isCommandSecret } from '../../engine-files/index.ts';
import type { YamlSession } from '../../shared-files/index.ts';
import { isVariableName, planSecrets } from '../planner/secret-lines.ts';
import type { BoxMcpServer } from '../wire/mcp-servers.ts';
import { ownVariables } from './allowed.ts';

type Refusal = 'mcp-steering-variable' | 'mcp-foreign-key' | 'mcp-config-failed';

/**
 * What an engine is started with wins over `.env`, or stands in for an empty line there: keys of the user's, and the
 * relay's token under providers' names.
 */
const isForeignKey = (name: string) => isModelKey(name) || Boolean(process.env[name]?.trim()) || isCommandSecret(name);

/** `content` is what stands in `config.yaml`, where "${NAME}" and "${env:NAME}" are filled in from `.env`. */
export function refusalOf(content: unknown, secretEnv: readonly string[]): Refusal | undefined {
  if (secretEnv.some(isSteeringVariable)) return 'mcp-steering-variable';
  if (!secretEnv.every(isVariableName)) return 'mcp-config-failed';
  if (secretEnv.some(isForeignKey)) return 'mcp-foreign-key';
  const named = [...JSON.stringify(content).matchAll(/\$\{(?:env:)?([^}]*)/g)].map(([, name = '']) => name);
  return named.every((name) => secretEnv.includes(name)) ? undefined : 'mcp-foreign-key';
}

export function serviceRefusal(server: BoxMcpServer): Refusal | undefined {
  const { type, secretEnv } = server;
  return refusalOf(type === 'remote' ? [server.url, server.headers] : [server.args, server.env], secretEnv);
}

/** Takes out the services and the lines of `.env` that an earlier version let in. Answers the new `.env`. */
export function removeRefused(config: YamlSession, binding: ManagedBinding, env: string): string {
  const refused = binding.mcpServers.filter(({ key, name }) =>
    refusalOf(config.get(['mcp_servers', key]) ?? null, ownVariables(binding, name)),
  );
  if (refused.length === 0) return env;
  for (const { key } of refused) config.remove(['mcp_servers', key]);
  binding.mcpServers = binding.mcpServers.filter((owner) => !refused.includes(owner));
  const isLeft = (name: string) => !refused.some((owner) => owner.name === name);
  const secrets = binding.secrets?.map((it) => ({ ...it, consumers: it.consumers.filter(isLeft) })) ?? [];
  const unused = secrets.filter(({ consumers }) => consumers.length === 0);
  binding.secrets = secrets.filter(({ consumers }) => consumers.length > 0);
  return planSecrets(env, unused, [], '', '').env;
}
