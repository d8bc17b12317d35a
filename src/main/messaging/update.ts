import {
  API_SERVER,
  getMessagingPlatformDefinition,
  getMessagingPlatformEnvKeys,
  MESSAGING_TOOLSETS,
} from '../../shared/messaging/catalog.ts';
import { isYes, type MessagingPlatformUpdate } from '../../shared/messaging/records.ts';

/** Each fails by throwing. */
interface PlatformWriters {
  /** All of them or none: half a set of credentials is of no use. */
  setVariables(values: Record<string, string>): unknown;
  setEnabled(id: string, enabled: boolean): unknown;
  setToolset(id: string, toolset: string, enabled: boolean): unknown;
}

function validateMessagingPlatformUpdate(
  id: string,
  { env = {}, enabled, toolsets = {} }: MessagingPlatformUpdate,
): void {
  if (!getMessagingPlatformDefinition(id)) throw new Error(`Unknown messaging platform: ${id}`);
  const keys = getMessagingPlatformEnvKeys(id);
  for (const [key, value] of Object.entries(env)) {
    if (!keys.has(key)) throw new Error(`Not a setting of ${id}: ${key}`);
    if (typeof value !== 'string' || /[\r\n\0]/.test(value)) throw new Error(`Invalid value for ${key}`);
  }
  for (const [key, on] of Object.entries(toolsets)) {
    if (!Object.hasOwn(MESSAGING_TOOLSETS, key) || typeof on !== 'boolean') throw new Error(`Invalid toolset: ${key}`);
  }
  if (enabled !== undefined && typeof enabled !== 'boolean') throw new Error('Invalid value for enabled');
  const endsApi = enabled === false || !isYes(env.API_SERVER_ENABLED ?? 'true') || env.API_SERVER_KEY?.trim() === '';
  if (id === API_SERVER && endsApi) throw new Error('api-server-required');
}

/** Nothing is written of an invalid update. The switch comes last: a platform goes on only with the tools meant for it. */
export async function applyMessagingPlatformUpdate(
  id: string,
  update: MessagingPlatformUpdate,
  writers: PlatformWriters,
): Promise<void> {
  validateMessagingPlatformUpdate(id, update);
  for (const [toolset, on] of Object.entries(update.toolsets ?? {})) await writers.setToolset(id, toolset, on);
  if (update.env && Object.keys(update.env).length > 0) await writers.setVariables(update.env);
  if (update.enabled !== undefined) await writers.setEnabled(id, update.enabled);
}
