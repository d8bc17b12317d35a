import { changedSettings, type GivenSettings, type SettingsPart } from '../cloud/index.ts';

interface EngineProcess {
  profile: string;
  /** Unknown for one that an earlier version of the application started. */
  settings: GivenSettings | undefined;
}

type Renew = (profile: string) => Promise<unknown>;

interface SettingsWatchParts {
  /** The chats' servers and the private ones. */
  servers(): EngineProcess[];
  gateways(): EngineProcess[];
  settingsNow(profile: string): Partial<GivenSettings>;
  renewServers: Renew;
  renewGateway: Renew;
}

interface Look {
  /** Without it, everything that a process reads at its start. */
  only?: SettingsPart;
  /** The profile that the user has asked about. */
  asked?: string;
}

const SERVER_READS: SettingsPart[] = ['keys', 'proxy', 'secrets'];
const GATEWAY_READS: SettingsPart[] = [...SERVER_READS, 'messengers'];

/** Engine processes read their settings once. This finds those that would get others now, whoever has changed them. */
export function createSettingsWatch(parts: SettingsWatchParts) {
  /** For which settings a renewal was asked. One that failed, or changed nothing, isn't repeated by itself. */
  const followed = new Map<string, string>();

  /** Resolves when all that can be renewed now is renewed. */
  return async function followSettings({ only, asked }: Look = {}): Promise<void> {
    async function renewOutdated(processes: EngineProcess[], reads: SettingsPart[], renew: Renew): Promise<void> {
      const renewals = processes.map(({ profile, settings }) => {
        const now = parts.settingsNow(profile);
        const [process, wanted] = [`${profile} ${reads}`, JSON.stringify(now)];
        const changed = changedSettings(settings, now, { withSecretValues: profile === asked });
        // Up to date again, as at home after a day at the office: tomorrow the same change counts anew.
        if (settings && changed.length === 0) followed.delete(process);
        if (!changed.some((part) => reads.includes(part) && part === (only ?? part))) return undefined;
        if (followed.get(process) === wanted && profile !== asked) return undefined;
        followed.set(process, wanted);
        return renew(profile);
      });
      await Promise.all(renewals);
    }

    await Promise.all([
      renewOutdated(parts.servers(), SERVER_READS, parts.renewServers),
      renewOutdated(parts.gateways(), GATEWAY_READS, parts.renewGateway),
    ]);
  };
}
