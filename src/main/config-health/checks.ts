/** What can be wrong with a profile's files. Each check answers its findings, in the user's language. */
import { basename } from 'node:path';
import type { ConfigHealthIssue } from '../../shared/engine/config-health.ts';
import type { healthEn } from '../../shared/i18n/en/health.ts';
import type { Values } from '../../shared/i18n/index.ts';
import {
  CUSTOM_API_KEY_ENV,
  expectedEnvKeyForUrl,
  isLocalBaseUrl,
  isMistakenName,
} from '../../shared/models/provider-keys.ts';
import { managedRelayEnv, rawRelayEnv, revealManagedDashscopeKey } from '../cloud/index.ts';
import {
  customEndpointKeyResolvable,
  expectedEnvKeyForModel,
  findFileFaults,
  getModelConfig,
  getSecret,
  hasOAuthCredentials,
  isPlatformEnvKey,
  readEnv,
  resolveApiServerKeyWithSource,
} from '../engine-files/index.ts';
import { profilePaths } from '../profile-paths/index.ts';
import { isReadOnly } from '../shared-files/index.ts';

/** The text of a key of the `health` catalog. */
export type Say = (key: string, values?: Values) => string;
export type Check = (profile: string, say: Say) => ConfigHealthIssue[];

export const NOT_PRINTABLE_ASCII = /[^ -~]/g;

/** The last two come with a message of their own. */
type FindingCode = keyof typeof healthEn.issues | 'CONFIG_UNREADABLE' | 'ENV_UNREADABLE';
type Particulars = Partial<ConfigHealthIssue> & { values?: Values };

/** Unless it says otherwise, a finding is a warning about the profile's `.env`. */
export function finding(
  code: FindingCode,
  profile: string,
  say: Say,
  { values, ...rest }: Particulars = {},
): ConfigHealthIssue {
  const text = (name: string) => say(`issues.${code}.${name}`, { ...rest.context, ...values });
  return {
    code,
    severity: 'warning',
    message: text('message'),
    detail: rest.detail ?? text('detail'),
    locations: [profilePaths(profile).envFile],
    autoFixable: false,
    ...(rest.autoFixable && { fixDescription: text('fix'), fixLocation: '.env' }),
    ...rest,
  };
}

export const checkFilesReadable: Check = (profile, say) =>
  Object.entries(findFileFaults(profile)).flatMap(([kind, fault]) => {
    if (!fault) return [];
    const { code: cause, file, line, message: detail } = fault;
    // The engine skips a broken line of `.env`, and of two equal keys it takes the last; only changes are refused.
    const stillRuns = cause === 'env-unreadable' || cause === 'yaml-repeated-key';
    return finding(kind === 'env' ? 'ENV_UNREADABLE' : 'CONFIG_UNREADABLE', profile, say, {
      severity: stillRuns ? 'warning' : 'error',
      message: say(line ? 'unreadableAt' : 'unreadable', { name: basename(file), line }),
      detail,
      locations: [file],
      fixLocation: basename(file),
      context: { cause, file, ...(line && { line: String(line) }) },
    });
  });

export const checkApiServerKey: Check = (profile, say) => {
  const source = resolveApiServerKeyWithSource(profile)?.source;
  if (!source) return [finding('EMPTY_API_SERVER_KEY', profile, say)];
  if (source === 'envProfile' || source === 'envDefault') return [];
  const { configFile, envFile } = profilePaths(profile);
  if (isReadOnly(envFile)) return [];
  return [
    finding('API_SERVER_KEY_NON_CANONICAL', profile, say, { autoFixable: true, locations: [configFile, envFile] }),
  ];
};

export const checkActiveModelKeyPresence: Check = (profile, say) => {
  const { provider, model, baseUrl } = getModelConfig(profile);
  if (provider === 'auto' || !model || isLocalBaseUrl(baseUrl) || managedRelayEnv(profile)) return [];
  const expectedKey = expectedEnvKeyForModel(provider, baseUrl, profile);
  if (!expectedKey || isSupplied(expectedKey, profile) || hasOAuthCredentials(provider, profile)) return [];
  return [finding('MODEL_KEY_MISSING', profile, say, { fixLocation: 'providers', context: { expectedKey, provider } })];
};

export const checkRuntimeEnvKeyMismatch: Check = (profile, say) => {
  const { provider, baseUrl } = getModelConfig(profile);
  if (expectedEnvKeyForUrl(baseUrl) === CUSTOM_API_KEY_ENV) return [];
  // A bound provider reads the key that it names, whatever is usual at its address.
  const to = provider.startsWith('custom:')
    ? expectedEnvKeyForModel(provider, baseUrl, profile)
    : expectedEnvKeyForUrl(baseUrl);
  if (!to || isSupplied(to, profile) || hasOAuthCredentials(provider, profile)) return [];
  const mayBeMeant = (key: string) =>
    /^[A-Z][A-Z0-9_]*_(API_KEY|TOKEN)$/.test(key) && !isPlatformEnvKey(key) && isMistakenName(key, to);
  const [from] = Object.entries(readEnv(profile)).find(([key, value]) => mayBeMeant(key) && value.trim()) ?? [];
  if (!from) return [];
  return [
    finding('UI_RUNTIME_ENVKEY_MISMATCH', profile, say, {
      autoFixable: true,
      context: { from, to },
      values: { baseUrl },
    }),
  ];
};

/** Pasted from a web page, a key often brings along a character that nobody sees and no header may hold. */
export const checkNonAsciiCredentials: Check = (profile, say) => {
  const keys = Object.entries(readEnv(profile)).flatMap(([key, value]) => {
    // A private key has line breaks of its own.
    const isCredential = /_(KEY|TOKEN)$/.test(key) && !value.trim().includes('\n');
    return isCredential && value.search(NOT_PRINTABLE_ASCII) >= 0 ? key : [];
  });
  if (keys.length === 0) return [];
  return [
    finding('NON_ASCII_CREDENTIAL', profile, say, {
      autoFixable: true,
      context: { keys: keys.join(',') },
      values: { keys: keys.join(', ') },
    }),
  ];
};

/** Whether the profile's route gets this key, or needs none because another one or the managed service stands in. */
function isSupplied(key: string, profile: string): boolean {
  const { provider, baseUrl } = getModelConfig(profile);
  return Boolean(
    getSecret(key, profile) ||
      customEndpointKeyResolvable(provider, baseUrl, profile) ||
      ((provider === 'deepseek' || key === 'DEEPSEEK_API_KEY') && rawRelayEnv()) ||
      (key === 'DASHSCOPE_API_KEY' && revealManagedDashscopeKey()),
  );
}
