/*
 * Exercises creating, listing, switching and deleting profiles against real files under a test
 * home. Creation is called directly, while the rest goes through the local handlers, whose
 * dependencies are stubs that a test can replace. Each test lays out its files first, then checks
 * both the answer and what is left on disk, since a refused request must leave no trace there.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { prepareProfileForStart, readEnv } from '../engine-files/index.ts';
import { outdatedGateways } from '../gateway/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createProfile } from './create.ts';
import { createProfileHandlers, type ProfileHandlersDeps } from './handlers.ts';

const home = useTestHome();

/**
 * By default the root is available, only `work` has a running gateway, and a deletion may go
 * ahead. The optional `routeMoved` and `activateBox` are left out, so the handlers skip those
 * calls.
 */
function handlers(deps: Partial<ProfileHandlersDeps> = {}) {
  const { local } = createProfileHandlers({
    rootUnavailable: () => false,
    isGatewayRunning: async (profile) => profile === 'work',
    startGateway: () => {},
    profileSwitched: () => {},
    letGoOfProfile: async () => true,
    countUsageBefore: (_, work) => work(),
    ...deps,
  });
  return local as Record<string, (...args: unknown[]) => Promise<unknown>>;
}

test('a clone takes settings and keys, but nothing that two agents would share', async () => {
  home.write('config.yaml', '# mine\nplatforms:\n  api_server:\n    extra:\n      port: 8650\n      host: h\n');
  // The bot token spans two lines inside its quotes, so leaving it out of the clone must take both
  // lines along.
  home.write('.env', 'GROQ_API_KEY=k\nTELEGRAM_BOT_TOKEN="a\nb"\nAPI_SERVER_PORT=8650\n');
  for (const file of ['auth.json', 'state.db', 'memories/MEMORY.md']) home.write(file, '');
  // The remains of a creation that was cut short. The listing below expects `twin` alone, so
  // making a profile must also clear these away.
  home.write('profiles/.new-99999999-killed/.env', '');
  outdatedGateways.add('twin'); // an earlier one, which is gone
  expect(await createProfile('twin', 'default')).toEqual({ success: true, id: 'twin' });
  expect(outdatedGateways.has('twin')).toBe(false);
  expect(readdirSync(home.path('profiles'))).toEqual(['twin']);
  expect(readdirSync(home.path('profiles/twin')).sort()).toEqual(['.env', 'config.yaml']);
  // Only the port goes. The comment and the neighbouring `host` stay, so the settings have to be
  // edited in place.
  expect(home.read('profiles/twin/config.yaml')).toBe('# mine\nplatforms:\n  api_server:\n    extra:\n      host: h\n');
  expect(readEnv('twin')).toEqual({ GROQ_API_KEY: 'k' });
});

test.skipIf(process.platform === 'win32')('what a secret manager hands out is written into no clone', async () => {
  home.write('config.yaml', '');
  // A pipe takes the place of the key file. The clone must still succeed, without waiting for a
  // writer, and report through `lacksKeys` that it has no keys.
  execFileSync('mkfifo', [home.path('.env')]);
  expect(await createProfile('twin', 'default')).toEqual({ success: true, id: 'twin', lacksKeys: true });
  expect(readEnv('twin')).toEqual({});
});

test.each([
  ['../x', undefined, 'profile-name-invalid'],
  ['con', undefined, 'profile-name-reserved'],
  ['default', undefined, 'profile-exists'],
  ['broken', undefined, 'profile-exists'],
  ['new', 'nobody', 'profile-not-found'],
  ['new', 'broken', expect.stringContaining('config.yaml')],
])('not created: %s from %s', async (name, source, error) => {
  home.write('profiles/broken/config.yaml', 'a: [\n');
  // The platform is passed in, so `con` is refused as a reserved name on whatever system the test
  // runs.
  expect(await createProfile(name, source, 'win32')).toEqual({ success: false, error });
  expect(readdirSync(home.path('profiles'))).toEqual(['broken']);
});

test('the profiles with their models and skills; only one that exists becomes active', async () => {
  home.write('profiles/work/config.yaml', 'model: {provider: openai, default: m}\n');
  home.write('profiles/work/skills/notes/SKILL.md', '');
  // Skills count at either depth: `notes` and `office/mail` together give the `skillCount` of 2
  // below.
  home.write('profiles/work/skills/office/mail/SKILL.md', '');
  home.write('profiles/Not a profile/config.yaml', '');
  const startGateway = vi.fn();
  const ask = handlers({ startGateway });
  // The engine can't run here, so the application writes the record itself.
  expect(await ask['set-active-profile']?.('nobody')).toBe(false);
  expect(await ask['set-active-profile']?.('work')).toBe(true);
  // The single gateway call is for `work`, which shows that the refused switch to `nobody` started
  // nothing.
  expect([home.read('active_profile'), startGateway.mock.calls]).toEqual(['work\n', [['work']]]);
  expect(await ask['list-profiles']?.()).toMatchObject([
    { id: 'default', isDefault: true, isActive: false, model: '', skillCount: 0 },
    { id: 'work', isActive: true, provider: 'openai', model: 'm', skillCount: 2, gatewayRunning: true },
  ]);
});

test('nothing is deleted while a process goes on, and none starts during a deletion', async () => {
  home.write('profiles/work/config.yaml', '');
  // Runs in the middle of the deletion, the moment when a start must be refused. Answering false
  // then makes the deletion give up.
  const letGoOfProfile = vi.fn(async () => {
    await expect(prepareProfileForStart('work')).rejects.toThrow('profile-not-found');
    return false;
  });
  const remove = handlers({ letGoOfProfile })['delete-profile'];
  for (const name of ['default', '../x']) expect(await remove?.(name)).toMatchObject({ success: false });
  expect(letGoOfProfile).not.toHaveBeenCalled();
  expect(await remove?.('work')).toEqual({ success: false, error: 'profile-still-running' });
  expect(existsSync(home.path('profiles/work'))).toBe(true);
  // A deletion that gave up must also lift its ban on starting; this would reject otherwise.
  await prepareProfileForStart('work');
});
