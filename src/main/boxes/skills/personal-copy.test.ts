import { expect, onTestFinished, test, vi } from 'vitest';
import { sharedSkill } from '../../../../peers/box/record.ts';
import { dataRoot, runningBox } from '../office.fixture.ts';
import { copySharedSkillToPersonal } from './personal-copy.ts';

const TEXT = '---\r\ndescription: Notes.\r\nname: minutes\r\ntags: [a]\r\n---\r\nBody\r\n---\r\nname: minutes\r\n';

async function connected() {
  const home = dataRoot();
  vi.stubEnv('OSTREL_HOME', home.root);
  onTestFinished(() => void vi.unstubAllEnvs());
  const skills = [
    sharedSkill('notes', { files: { 'SKILL.md': TEXT, 'forms/agenda.txt': 'Agenda' } }),
    sharedSkill('bundle', { files: { ...sharedSkill('bundle').files, 'quorvel-bundle.json': '{}' } }),
    sharedSkill('edited'),
  ];
  await home.sync({ address: (await runningBox('B1', { skills })).address });
  const options = { root: home.root, target: { profile: 'default', home: home.root }, boxSerialNumber: 'B1' };
  const copy = (id: string, name: string, current = () => true) =>
    copySharedSkillToPersonal({ ...options, current }, id, name);
  return { ...home, copy };
}

test('a copy differs in its name alone, and outlives the disconnect', async () => {
  const { copy, session, read, files } = await connected();
  expect(await copy('notes', 'my-minutes')).toEqual({ ok: true });
  expect(await copy('notes', 'my-minutes')).toEqual({ ok: false, code: 'skill-name-conflict' });
  expect(await session().disconnect('B1')).toBe('committed');
  expect(read('skills/imported/my-minutes/SKILL.md')).toBe(TEXT.replace('name: minutes', 'name: "my-minutes"'));
  expect(read('skills/imported/my-minutes/forms/agenda.txt')).toBe('Agenda');
  expect(Object.keys(files()).filter((path) => /^(managed-skills|\.intranet)/.test(path))).toEqual([]);
});

test('a refused copy leaves nothing behind', async () => {
  const { copy, write, files } = await connected();
  write('managed-skills/edited/more.txt', 'Mine');
  const before = files();
  const answers = [true, false];
  const results = [
    await copy('../notes', 'mine'),
    await copy('notes', 'Mine'),
    await copy('notes', 'minutes'),
    await copy('gone', 'mine'),
    await copy('bundle', 'mine'),
    await copy('edited', 'mine'),
    await copy('notes', 'mine', () => answers.shift() ?? false),
  ];
  expect(results.map((result) => !result.ok && result.code)).toEqual([
    'invalid-skill-copy',
    'invalid-skill-copy',
    'skill-name-conflict',
    'skill-not-found',
    'skill-copy-failed',
    'skill-copy-failed',
    'stopped',
  ]);
  expect(files()).toEqual(before);
});
