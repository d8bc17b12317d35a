import { MESSAGING_PLATFORM_CATALOG } from '../../../shared/messaging/catalog.ts';
import { atPath, isMapping, type YamlNode, type YamlSession } from '../../shared-files/index.ts';
import { readConfig } from './config-file.ts';
import { readEnv } from './env-file.ts';
import type { EnvValues } from './env-text.ts';

/** For each messaging platform the `.env` key without which the engine can't connect it. */
const PLATFORM_RULES: Readonly<Record<string, { envKey?: string; configKey?: string }>> = Object.fromEntries(
  MESSAGING_PLATFORM_CATALOG.map(({ id, credential }) => [id, { envKey: credential }]),
);

const TRUTHY_VALUES = ['true', '1', 'yes', 'on'];

/** What the platform's own block in `config.yaml` says; nothing when it leaves the choice to the engine. */
function readPlatformOverride(config: YamlNode | undefined, configKey: string): boolean | undefined {
  const value = atPath(config, [configKey, 'enabled'])?.value;
  return typeof value === 'boolean' ? value : undefined;
}

/** Each platform's switch; without one the platform is on when its credential is set. */
export function getPlatformEnabled(profile?: string | null): Record<string, boolean> {
  const config = readConfig(profile);
  return platformSwitchesOf(readEnv(profile), (configKey) => readPlatformOverride(config, configKey));
}

/** The same for files of any machine; `written` gives what a platform's block says. */
export function platformSwitchesOf(env: EnvValues, written: (configKey: string) => unknown): Record<string, boolean> {
  return Object.fromEntries(
    Object.entries(PLATFORM_RULES).map(([id, { envKey = '', configKey = id }]) => {
      const value = env[envKey]?.trim().toLowerCase() ?? '';
      const isSetUp = envKey.endsWith('_ENABLED') ? TRUTHY_VALUES.includes(value) : value !== '';
      const override = written(configKey);
      return [id, typeof override === 'boolean' ? override : isSetUp];
    }),
  );
}

/**
 * The switch in an open `config.yaml`. Switching off writes it; switching on takes it away, so that the engine's own rule
 * decides again. For a platform without a credential only the switch can say that it is on.
 */
export function editPlatformSwitch(config: YamlSession, platform: string, enabled: boolean): void {
  const { envKey, configKey = platform } = PLATFORM_RULES[platform] ?? {};
  if (envKey) setSwitch(config, configKey, enabled);
  else config.set([configKey, 'enabled'], enabled);
}

function setSwitch(config: YamlSession, key: string, enabled: boolean): void {
  const block = config.get([key]);
  const fields = isMapping(block) ? Object.keys(block) : undefined;
  // "{}" was written by somebody who wants the platform to be set up here, so it gets its switch in either case.
  if (!enabled || fields?.length === 0) config.set([key, 'enabled'], enabled);
  else if (fields?.join() === 'enabled') config.set([key], null);
  else config.remove([key, 'enabled']);
}
