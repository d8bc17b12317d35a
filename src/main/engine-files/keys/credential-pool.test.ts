import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { addCredentialPoolEntry, setCredentialPool } from './credential-pool.ts';

const home = useTestHome();

test("one provider's list changes, and all else that the engine wrote stays", () => {
  const file = { version: 3, providers: { x: { token: 't' } }, credential_pool: { x: [{ id: '1', later: true }] } };
  home.write('auth.json', JSON.stringify(file));
  addCredentialPoolEntry('deepseek', ' a ', 'first', 'default');
  const entries = addCredentialPoolEntry('deepseek', 'b', '', 'default');
  expect(entries).toMatchObject([
    { access_token: 'a', priority: 0 },
    { access_token: 'b', priority: 1 },
  ]);
  setCredentialPool('deepseek', [], 'default');
  expect(JSON.parse(home.read('auth.json'))).toEqual({
    ...file,
    credential_pool: { ...file.credential_pool, deepseek: [] },
  });
});

test('a damaged file is not replaced', () => {
  home.write('auth.json', '{"providers": {');
  expect(() => addCredentialPoolEntry('deepseek', 'a', '', 'default')).toThrow('auth-file-unreadable');
  expect(home.read('auth.json')).toBe('{"providers": {');
});
