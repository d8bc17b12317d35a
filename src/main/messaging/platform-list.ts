/*
 * Builds the list of messaging platforms from data that the caller has gathered; nothing is read
 * from disk here. The gateway's own record goes through `platformStatesIn` first, and
 * `buildMessagingPlatforms` looks its result up by platform id. `testDesktopMessagingPlatform`
 * then judges a finished list and contacts no platform itself.
 */
import { DEFAULT_MESSAGING_PLATFORM_TOOLSETS } from '../../shared/engine/toolsets.ts';
import { API_SERVER, MESSAGING_PLATFORM_CATALOG, MESSAGING_TOOLSETS } from '../../shared/messaging/catalog.ts';
import {
  isYes,
  type MessagingPlatformList,
  type MessagingTestResult,
  platformStatus,
} from '../../shared/messaging/records.ts';
import { fieldsOf, textOf } from '../../shared/record.ts';

/** Other names under which a live state is offered too. */
const PLATFORM_STATE_KEY = { home_assistant: 'homeassistant', webhooks: 'webhook' };

/**
 * Empty text becomes null as well, so that `??` can go on to the next source.
 */
const text = (value: unknown) => textOf(value) || null;

/** What a running gateway has written into `gateway_state.json`. */
export function platformStatesIn(content: unknown): Record<string, unknown> {
  const { gateway_state = 'running', platforms } = fieldsOf(content);
  // A record without `gateway_state` counts as running; with any other value all states are
  // dropped. The copy keeps the aliases added below out of the parsed content.
  const states = gateway_state === 'running' ? { ...fieldsOf(platforms) } : {};
  for (const [alias, key] of Object.entries(PLATFORM_STATE_KEY)) if (states[key]) states[alias] ??= states[key];
  return states;
}

export function buildMessagingPlatforms(
  env: Readonly<Record<string, string | undefined>>,
  enabled: Record<string, boolean>,
  gatewayRunning: boolean,
  platformToolsets: Record<string, string[]> = {},
  platformStates: Record<string, unknown> = {},
): MessagingPlatformList {
  const platforms = MESSAGING_PLATFORM_CATALOG.map(({ id, name, description, variables }) => {
    const value = (key: string) => env[key]?.trim() ?? '';
    // Only a platform without an entry gets the defaults; an empty list stays empty and shows
    // every toolset as off.
    const toolsets = platformToolsets[id] ?? DEFAULT_MESSAGING_PLATFORM_TOOLSETS;
    const live = fieldsOf(platformStates[id]);
    // A required variable ending in `_ENABLED` counts only when `isYes` accepts it, while for
    // other required ones any text that isn't blank will do. The live state may be a record with
    // `state` in it or the bare value. A password goes out as null, and `is_set` alone tells that
    // there is one.
    return {
      id,
      name,
      description,
      enabled: id === API_SERVER || enabled[id] === true,
      configured: variables.every(
        ({ key, required }) => !required || (key.endsWith('_ENABLED') ? isYes(value(key)) : value(key)),
      ),
      gateway_running: gatewayRunning,
      state: text(live.state) ?? text(platformStates[id]),
      error_message: text(live.error_message),
      env_vars: variables.map((it) => ({
        ...it,
        is_set: value(it.key) !== '',
        value: it.is_password ? null : value(it.key),
      })),
      toolsets: Object.keys(MESSAGING_TOOLSETS).map((key) => ({ key, enabled: toolsets.includes(key) })),
    };
  });
  return { platforms, editable: true, source: 'desktop' };
}

/** Passes only on the gateway's word that it is connected. */
export function testDesktopMessagingPlatform(id: string, { platforms }: MessagingPlatformList): MessagingTestResult {
  const platform = platforms.find((it) => it.id === id);
  if (!platform) throw new Error(`Unknown messaging platform: ${id}`);
  const state = platformStatus(platform);
  return { ok: state === 'connected', state, message: platform.error_message };
}
