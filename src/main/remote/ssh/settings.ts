/*
 * Serves the settings channels by reading and editing a profile's keys, `config.yaml` and
 * `SOUL.md` on the SSH host. Each call first resolves the profile to a line and a home folder, and
 * hands that pair to the file helpers; nothing is kept between calls.
 */
import type { engineFilesChannels } from '../../../bridge/channels/engine-files.ts';
import type { modelsChannels } from '../../../bridge/channels/models.ts';
import type { Handlers } from '../../../bridge/index.ts';
import { assertAsItWasRead, DEFAULT_SOUL, EngineFileError, isMapping } from '../../engine-files/index.ts';
import { sshProfile } from './current.ts';
import { sshChangeFile, sshEditConfig, sshReadConfig, sshReadEnv, sshReadFile, sshSetEnvValues } from './files.ts';

const readEnv = async (profile?: string) => sshReadEnv(...(await sshProfile(profile)));

async function replaceSoul(text: string, profile?: string, read?: string): Promise<string> {
  const [line, home] = await sshProfile(profile);
  await sshChangeFile(line, `${home}/SOUL.md`, (present = '') => {
    // Checked inside the change, against the text about to be replaced, with a missing file
    // counting as empty. A throw here means that no new text is returned.
    assertAsItWasRead(present, read);
    return text;
  });
  return text;
}

/** A profile's keys, settings and persona on the host. */
export const sshSettingsHandlers = {
  'get-quorvel-home': async (profile) => (await sshProfile(profile))[1],
  'get-env': readEnv,
  async 'set-env'(key, value, profile) {
    await sshSetEnvValues(...(await sshProfile(profile)), { [key]: value });
    return true;
  },
  async 'get-api-server-key-status'(profile) {
    // Only whether there is a key leaves this handler, not its value. An empty value counts as
    // none.
    const hasKey = Boolean((await readEnv(profile)).API_SERVER_KEY);
    return { hasKey, source: hasKey ? '.env' : null };
  },
  'get-config': async (key, profile) => (await sshReadConfig(...(await sshProfile(profile)))).getText(key) ?? null,
  async 'set-config'(key, value, profile) {
    const [line, home] = await sshProfile(profile);
    await sshEditConfig(line, home, (config) => {
      const old = config.get(key);
      // A list or mapping would be lost if a single value took its place, so the edit ends before
      // `set`. An absent key passes.
      if (Array.isArray(old) || isMapping(old)) {
        throw new EngineFileError('yaml-no-scalar', { file: `${home}/config.yaml`, key });
      }
      config.set(key, value);
    });
    return true;
  },
  async 'read-soul'(profile) {
    const [line, home] = await sshProfile(profile);
    return (await sshReadFile(line, `${home}/SOUL.md`)) ?? '';
  },
  'write-soul': (text, profile, read) => replaceSoul(text, profile, read).then(() => true),
  'reset-soul': (profile, read) => replaceSoul(DEFAULT_SOUL, profile, read),
} satisfies Handlers<typeof engineFilesChannels & typeof modelsChannels>;
