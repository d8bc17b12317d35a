import { join } from 'node:path';
import { fieldsOf } from '../../../shared/record.ts';
import { profileOwnership } from '../../box-manifest/index.ts';
import { parseEnv } from '../../engine-files/index.ts';
import { digest, fileBytes, isMapping, parseYaml } from '../../shared-files/index.ts';

/**
 * What an engine of this profile would take from a box's configuration, as one value to compare with another of
 * the same run. Comments, layout and settings that no box touches don't change it.
 */
export function boxRuntimeVersion(root: string, profileFolder: string): string {
  const text = (name: string) => fileBytes(join(profileFolder, name))?.toString('utf8') ?? '';
  const config = fieldsOf(parseYaml(text('config.yaml')).value);
  const env = parseEnv(text('.env'));
  const owned = profileOwnership(root, profileFolder).secrets ?? [];
  return digest(
    canonical({
      model: config.model ?? null,
      providers: config.custom_providers ?? [],
      mcp: config.mcp_servers ?? {},
      secrets: Object.fromEntries(owned.map(({ variable }) => [variable, env[variable] ?? null])),
    }),
  );
}

function canonical(value: unknown): string {
  return JSON.stringify(value, (_, item) =>
    isMapping(item) ? Object.fromEntries(Object.entries(item).sort(([a], [b]) => (a < b ? -1 : 1))) : item,
  );
}
