import { randomUUID } from 'node:crypto';
import type { engineFilesChannels } from '../../../../bridge/channels/engine-files.ts';
import type { modelsChannels } from '../../../../bridge/channels/models.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import { credentialPoolOf, parseAuthFile, withPoolEntries, withPoolKey } from '../../../engine-files/index.ts';
import { type FarProfile, farProfile } from './far-profile.ts';

const AUTH_FILE = 'auth.json';

const envOf = async (profile?: string) => (await farProfile(profile)).env();
const poolOf = async (far: FarProfile) => credentialPoolOf(parseAuthFile(await far.read(AUTH_FILE)));

/** A gateway that went on with the old key would refuse everything that comes through the tunnel. */
async function setServerKey(key: string, profile?: string): Promise<void> {
  const { gateways, home, setEnv } = await farProfile(profile);
  if ((await setEnv({ API_SERVER_KEY: key })) && (await gateways.runs(profile, home))) await gateways.restart(profile);
}

/** A profile's `.env` and its pooled keys on the host. */
export const sshKeyHandlers = {
  'get-env': async (profile) => ({ ...(await envOf(profile)) }),
  async 'set-env'(key, value, profile) {
    if (key === 'API_SERVER_KEY') await setServerKey(value, profile);
    else await (await farProfile(profile)).setEnv({ [key]: value });
    return true;
  },
  async 'get-api-server-key-status'(profile) {
    const hasKey = Boolean((await envOf(profile)).API_SERVER_KEY);
    return { hasKey, source: hasKey ? '.env' : null };
  },
  async 'generate-api-server-key'(profile) {
    const key = `desk-${randomUUID()}`;
    await setServerKey(key, profile);
    return { key };
  },
  'get-credential-pool': async (profile) => poolOf(await farProfile(profile)),
  async 'set-credential-pool'(provider, entries, profile) {
    await (await farProfile(profile)).change(AUTH_FILE, (text) => withPoolEntries(text, provider, entries));
    return true as const;
  },
  async 'add-credential-pool-entry'(provider, apiKey, label, profile) {
    const far = await farProfile(profile);
    await far.change(AUTH_FILE, (text) => withPoolKey(text, provider, apiKey, label));
    return (await poolOf(far))[provider] ?? [];
  },
} satisfies Handlers<typeof engineFilesChannels & typeof modelsChannels>;
