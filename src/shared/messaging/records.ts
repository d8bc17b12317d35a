import type { GatewayStartResult } from '../engine/gateway.ts';
import type { PlatformVariable } from './catalog.ts';

/** As the engine's own route lists it. */
export interface MessagingPlatform {
  id: string;
  name: string;
  description: string;
  enabled: boolean;
  /** Every required variable is set. */
  configured: boolean;
  gateway_running: boolean;
  /** What the running gateway says of it. */
  state: string | null;
  error_message: string | null;
  /** A secret has no `value`. */
  env_vars: (PlatformVariable & { is_set: boolean; value: string | null })[];
  toolsets: { key: string; enabled: boolean }[];
}

export interface MessagingPlatformList {
  platforms: MessagingPlatform[];
  editable: boolean;
  source: 'desktop' | 'remote-api';
  /** Where this machine's gateway listens, while it runs. */
  gatewayPort?: number;
  /** It counts as running, but is on its way up, or back after a crash. */
  isGatewayStarting?: true;
  /** Why it stays down, though it is to run. */
  gatewayFailure?: GatewayStartResult;
  /** That gateway is at work on earlier settings, and gets what was saved once it is idle. */
  isSavedForLater?: true;
}

export interface MessagingPlatformUpdate {
  /** An empty value clears the variable. */
  env?: Record<string, string>;
  enabled?: boolean;
  toolsets?: Record<string, boolean>;
}

type PlatformStatus = 'disabled' | 'needsSetup' | 'connected' | 'error' | 'ready' | 'configured';

export interface MessagingTestResult {
  ok: boolean;
  state: PlatformStatus;
  /** The gateway's own words for an error. */
  message: string | null;
}

/** "configured" waits for the gateway to start; "ready" for the running one to connect. */
export function platformStatus(platform: MessagingPlatform): PlatformStatus {
  if (!platform.configured) return 'needsSetup';
  if (!platform.enabled) return 'disabled';
  if (platform.state === 'connected') return 'connected';
  if (platform.error_message || platform.state === 'error' || platform.state === 'fatal') return 'error';
  return platform.gateway_running ? 'ready' : 'configured';
}

/** What people write into a list, also with Chinese signs and blanks between. The engine splits only at plain commas. */
const listed = (text: string) => text.split(/[,，、;；]/).flatMap((item) => item.trim() || []);

/** A setting's value as the engine reads it. */
export const settingText = (key: string, typed: string) =>
  /_ALLOWED_(USERS|CHANNELS)$/.test(key) ? listed(typed).join(',') : typed.trim();

/** As the engine reads a setting that is on or off. */
export const isYes = (value: string) => /^(true|1|yes|on)$/i.test(value.trim());

/** The lists that were stored as they were typed, so that the engine takes them for one name: as it reads them rightly. */
export function mendedLists({ env_vars }: MessagingPlatform): Record<string, string> {
  const mended = env_vars.flatMap(({ key, value }) => {
    const text = value && /[，、;；]/.test(value) && settingText(key, value);
    return text && text !== value ? [[key, text]] : [];
  });
  return Object.fromEntries(mended);
}

/**
 * The setting that says who may write to a messenger, and their ids there, of which "*" is everybody: as it is, or as
 * `env` changes it. Some messengers have none.
 */
export function allowList({ env_vars }: MessagingPlatform, env: Record<string, string> = {}) {
  const variable = env_vars.find(({ key }) => key.endsWith('_ALLOWED_USERS'));
  const list = variable && (env[variable.key] ?? variable.value ?? '');
  return { variable, userIds: listed(list ?? '') };
}

/** Whom a messenger's settings let in until now, and no longer. */
export function putOutBy({ env }: MessagingPlatformUpdate, platform: MessagingPlatform): string[] {
  const next = allowList(platform, env).userIds;
  return next.includes('*') ? [] : allowList(platform).userIds.filter((id) => !next.includes(id));
}

export interface WeixinQrEvent {
  /** "qr", "scaned" or "failed". */
  status: string;
  qrcode_img_content?: string;
  expires_in?: number;
  reason?: string;
}

export interface WeixinCredentials {
  account_id: string;
  token: string;
  base_url: string;
}

export interface ApprovedContact {
  platform: string;
  user_id: string;
  user_name: string;
}

export interface PairingRequest extends ApprovedContact {
  /** Only tells requests apart: the code that approves one is the contact's to tell. */
  code: string;
  age_minutes: number;
}

export type RunnerReply<Fields> = ({ ok: true } & Fields) | { ok: false; error: string };
