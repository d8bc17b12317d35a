import type { ConfigFixRecord, ConfigFixResult, ConfigHealthReport } from '../../shared/engine/config-health.ts';
import { call } from '../channel.ts';

export const configHealthChannels = {
  'get-config-health': call<[profile?: string], ConfigHealthReport>(),
  /** Asks the profile's command for its keys again, too. */
  'rerun-config-health': call<[profile?: string], ConfigHealthReport>(),
  'autofix-config-issue': call<[code: string, profile?: string, context?: Record<string, string>], ConfigFixResult>(),
  /** The newest first. */
  'get-config-fix-log': call<[most?: number], ConfigFixRecord[]>(),
};
