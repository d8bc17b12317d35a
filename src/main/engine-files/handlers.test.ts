import { expect, test } from 'vitest';
import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { Handlers } from '../../bridge/index.ts';
import { createEngineFilesHandlers } from './handlers.ts';
import { useTestHome } from './home.fixture.ts';
import { createConnectionSettings } from './settings/connection-settings.ts';

const home = useTestHome();
const settings = createConnectionSettings();
type Channels = Handlers<typeof engineFilesChannels>;

const letGo: string[] = [];

function ask<Channel extends keyof Channels>(
  channel: Channel,
  ...args: Parameters<Extract<Channels[Channel], (...args: never[]) => unknown>>
) {
  const { everywhere, local } = createEngineFilesHandlers({
    ...settings,
    isGatewayRunning: (profile) => profile === 'work',
    letGoOfProfile: (profile) => letGo.push(profile),
  });
  return ({ ...everywhere, ...local }[channel] as (...args: unknown[]) => unknown)(...args);
}

test('the profiles with their models, skills and looks', async () => {
  home.write('profiles/work/config.yaml', 'model: {provider: openai, default: m}\n');
  home.write('profiles/work/skills/notes/SKILL.md', '');
  home.write('profiles/work/skills/office/mail/SKILL.md', '');
  home.write('profiles/Not a profile/config.yaml', '');
  await ask('set-profile-color', 'work', '#3498DB');
  // The engine can't run here, so the application writes the record itself; never for a profile that doesn't exist.
  expect(await ask('set-active-profile', 'nobody')).toBe(false);
  expect(await ask('set-active-profile', 'work')).toBe(true);
  expect(home.read('active_profile')).toBe('work\n');
  expect(await ask('list-profiles')).toEqual([
    expect.objectContaining({ id: 'default', isDefault: true, isActive: false, model: '', skillCount: 0 }),
    {
      id: 'work',
      name: 'work',
      isDefault: false,
      isActive: true,
      provider: 'openai',
      model: 'm',
      skillCount: 2,
      gatewayRunning: true,
      color: '#3498DB',
    },
  ]);
  expect(await ask('get-config', 'model.default')).toBe('m');
  expect(await ask('delete-profile', 'default')).toMatchObject({ success: false });
  expect(await ask('delete-profile', '../x')).toMatchObject({ success: false });
  expect(letGo).toEqual([]);
  await ask('delete-profile', 'work');
  expect(letGo).toEqual(['work']);
});

test('memory entries keep their places', async () => {
  home.write('memories/MEMORY.md', 'a\n§\n\n§\nb');
  expect(await ask('read-memory')).toMatchObject({
    memory: {
      exists: true,
      entries: [
        { index: 0, content: 'a' },
        { index: 2, content: 'b' },
      ],
      charLimit: 2200,
    },
    stats: { totalSessions: 0, totalMessages: 0 },
  });
  expect(await ask('update-memory-entry', 1, 'x')).toBe(false);
  expect(await ask('update-memory-entry', 2, 'b ')).toBe(true);
  expect(await ask('update-memory-entry', 2, 'B')).toBe(true);
  expect(await ask('add-memory-entry', ' c ')).toBe(true);
  expect(await ask('remove-memory-entry', 0)).toBe(true);
  expect(home.read('memories/MEMORY.md')).toBe('B\n§\nc');
});

test("over SSH the files here are not the engine's", () => {
  settings.setConnectionConfig({ ...settings.getConnectionConfig(), mode: 'ssh' });
  const { everywhere, ssh } = createEngineFilesHandlers(settings);
  expect({ ...everywhere, ...ssh }).not.toHaveProperty('set-config');
  expect(ask('get-connection-config')).toMatchObject({ mode: 'ssh' });
});

test('a mode that nobody knows means this machine', () => {
  home.write('desktop.json', '{"connectionMode": "Local"}');
  expect(ask('get-connection-config')).toMatchObject({ mode: 'local' });
});
