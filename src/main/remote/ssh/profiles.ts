import type { profileChannels } from '../../../bridge/channels/profiles.ts';
import type { Handlers } from '../../../bridge/index.ts';
import { isValidNamedProfileName, isValidProfileName } from '../../engine-files/index.ts';
import { sshHost } from './current.ts';
import { sshProfileHome, sshRunEngine } from './engine-command.ts';
import { sshReadConfig } from './files.ts';

const LIST = `
import json, pathlib, sys
root = pathlib.Path(json.load(sys.stdin.buffer))
homes = [("default", root)] + [(home.name, home) for home in sorted(root.glob("profiles/*")) if home.is_dir()]
count = lambda home: sum(1 for depth in ("*", "*/*") for _ in home.glob("skills/%s/SKILL.md" % depth))
print(json.dumps([{"id": name, "home": str(home), "skillCount": count(home)} for name, home in homes]))
`;

export const sshProfileHandlers = {
  async 'list-profiles'() {
    const { line, gateways } = sshHost();
    const found = await line.python<{ id: string; home: string; skillCount: number }[]>(
      LIST,
      await sshProfileHome(line),
    );
    const profiles = found.filter(({ id }) => isValidProfileName(id));
    return Promise.all(
      profiles.map(async ({ id, home, skillCount }) => {
        const [config, gatewayRunning] = await Promise.all([
          sshReadConfig(line, home).catch(() => undefined), // One broken file must not hide the other profiles.
          gateways.runs(id, home),
        ]);
        const [model, provider] = [config?.getText('model.default'), config?.getText('model.provider')];
        const isDefault = id === 'default';
        return { id, name: id, isDefault, isActive: isDefault, model, provider, skillCount, gatewayRunning };
      }),
    );
  },
  async 'create-profile'(name, cloneFrom) {
    if (!isValidNamedProfileName(name) || (cloneFrom && !isValidProfileName(cloneFrom))) {
      return { success: false, error: 'profile-name-invalid' };
    }
    const source = cloneFrom ? ['--clone-from', cloneFrom] : [];
    const { ok, error } = await sshRunEngine(sshHost().line, ['profile', 'create', name, ...source]);
    return ok ? { success: true, id: name } : { success: false, error };
  },
} satisfies Handlers<typeof profileChannels>;
