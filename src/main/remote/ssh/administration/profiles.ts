import type { engineFilesChannels } from '../../../../bridge/channels/engine-files.ts';
import type { profileChannels } from '../../../../bridge/channels/profiles.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import { type ProfileCreateResult, type ProfileSummary, profileRefused } from '../../../../shared/engine/profiles.ts';
import {
  avatarPatch,
  colorPatch,
  PROFILE_META_FILE,
  type ProfileMeta,
  withoutMessengers,
  withProfileMeta,
} from '../../../engine-files/index.ts';
import { isValidNamedProfileName, isValidProfileName } from '../../../profile-paths/index.ts';
import { inYamlFile, openYaml, parseJsonObject } from '../../../shared-files/index.ts';
import { type SshHost, sshHost } from '../current.ts';
import { engineResult, outputOf, sshEngineOutput, WITH_COMMAND_LINE } from '../engine-command.ts';
import { SKILLS_IN } from './checkout.ts';
import { routeOf } from './default-model.ts';
import { type FarProfile, farProfile, forgetProfileHome } from './far-profile.ts';

const LIST = `
import json, os, sys
from pathlib import Path
${SKILLS_IN}
def text(file):
    try:
        return file.read_text("utf-8", "replace")
    except OSError:
        return ""

root = Path(json.load(sys.stdin.buffer))
homes = [("default", root)] + [(home.name, home) for home in folders_in(root / "profiles") if home.name != "default"]
print(json.dumps([{"id": name, "home": str(home), "skillCount": len(skills_in(home / "skills")),
                   "config": text(home / "config.yaml"), "meta": text(home / "${PROFILE_META_FILE}")}
                  for name, home in homes]))
`;

interface Found {
  id: string;
  home: string;
  skillCount: number;
  config: string;
  meta: string;
}

const findProfiles = async ({ line, home }: FarProfile) =>
  (await line.python<Found[]>(LIST, home)).filter(({ id }) => isValidProfileName(id));

function summaryOf({ id, skillCount, config, meta }: Found, gatewayRunning: boolean): ProfileSummary {
  const { color, avatar } = parseJsonObject(meta) ?? {};
  const isDefault = id === 'default';
  return {
    ...{ id, name: id, isDefault, isActive: isDefault, skillCount, gatewayRunning },
    ...modelOf(config),
    ...(typeof color === 'string' && { color }),
    ...(typeof avatar === 'string' && avatar.startsWith('data:image/') && { avatar }),
  };
}

function modelOf(config: string): Pick<ProfileSummary, 'provider' | 'model'> {
  try {
    const { provider, model } = routeOf(openYaml(config));
    return { provider, model };
  } catch {
    return {}; // One broken file must not hide the other profiles.
  }
}

/** What of a file a clone may have: not its source's port, nor the bots that both would answer. */
const FOR_CLONE: Record<string, (text: string) => string> = {
  '.env': withoutMessengers,
  'config.yaml'(text) {
    const config = openYaml(text);
    config.remove('platforms.api_server.extra.port');
    return config.text();
  },
};

/** One program, so that a lost line leaves no clone with its source's bots. */
const CLONE = `${WITH_COMMAND_LINE}
result = outcome(["profile", "create", asked["name"], "--clone-from", asked["source"]])
for path, copied, wanted in asked["files"] if result and result["ok"] else []:
    if os.path.isfile(path) and open(path, "rb").read() == copied.encode():
        mode = os.stat(path).st_mode
        os.unlink(path)
        with os.fdopen(os.open(path, os.O_WRONLY | os.O_CREAT, 0o600), "wb") as file:
            file.write(wanted.encode())
        os.chmod(path, mode)
print(json.dumps(result))
`;

async function cloneProfile(name: string, source: string, host: SshHost): Promise<void> {
  const [root, from] = await Promise.all([farProfile('default', host), farProfile(source, host)]);
  const files: string[][] = [];
  for (const [file, edit] of Object.entries(FOR_CLONE)) {
    const text = (await from.read(file)) ?? '';
    const wanted = inYamlFile(`${from.home}/${file}`, () => edit(text));
    files.push([`${root.home}/profiles/${name}/${file}`, text, wanted]);
  }
  outputOf(engineResult(host.line, await host.line.python(CLONE, { name, source, files })));
  try {
    // An engine may have copied them in its own way.
    const clone = await farProfile(name, host);
    for (const [file, edit] of Object.entries(FOR_CLONE)) await clone.change(file, (text) => text && edit(text));
  } catch (error) {
    // Whole or not at all: as it is, it would answer its source's bots.
    await sshEngineOutput(host.line, ['profile', 'delete', name, '--yes']);
    throw error;
  }
}

async function createProfile(name: string, cloneFrom?: string | null): Promise<ProfileCreateResult> {
  if (!isValidProfileName(name)) return profileRefused('profile-name-invalid');
  const host = sshHost();
  const names = (await findProfiles(await farProfile('default', host))).map(({ id }) => id);
  if (names.includes(name)) return profileRefused('profile-exists');
  if (cloneFrom && !names.includes(cloneFrom)) return profileRefused('profile-not-found');
  if (cloneFrom) await cloneProfile(name, cloneFrom, host);
  else await sshEngineOutput(host.line, ['profile', 'create', name]);
  return { success: true, id: name };
}

async function deleteProfile(name: string): Promise<{ success: boolean; error?: string }> {
  if (!isValidNamedProfileName(name) || name === 'default') return profileRefused('profile-name-invalid');
  const root = await farProfile();
  if ((await findProfiles(root)).every(({ id }) => id !== name)) return profileRefused('profile-not-found');
  // One that went on would write its files anew.
  await root.gateways.stop(name);
  await sshEngineOutput(root.line, ['profile', 'delete', name, '--yes']);
  forgetProfileHome(root.line, name);
  return { success: true };
}

async function writeMeta(profile: string, patch: ProfileMeta): Promise<void> {
  await (await farProfile(profile)).change(PROFILE_META_FILE, (text) => withProfileMeta(text, patch));
}

const refused = (error: Error) => ({ success: false as const, error: error.message });

export const sshProfileHandlers = {
  async 'list-profiles'() {
    const root = await farProfile();
    const found = await findProfiles(root);
    return Promise.all(found.map(async (it) => summaryOf(it, await root.gateways.runs(it.id, it.home))));
  },
  'create-profile': (name, cloneFrom) => createProfile(name, cloneFrom).catch(refused),
  'delete-profile': (name) => deleteProfile(name).catch(refused),
  'set-profile-color': (name, color) => writeMeta(name, colorPatch(color)),
  'set-profile-avatar': (name, dataUrl) => writeMeta(name, avatarPatch(dataUrl)),
  'remove-profile-avatar': (name) => writeMeta(name, { avatar: undefined }),
} satisfies Handlers<typeof profileChannels & typeof engineFilesChannels>;
