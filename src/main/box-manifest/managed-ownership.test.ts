import { expect, test } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { boxProfileKey, checkedManifest, inheritOwnership, profileOwnership } from './managed-ownership.ts';
import { emptyBinding, readSharedBox, rootOwnership } from './manifest.ts';

const home = useTestHome();
const owner = { key: 'quorvel-box', boxSerialNumber: 's', groupKey: null };
const flat = { schemaVersion: 1, activeBoxSerial: 's', models: [owner], mcpServers: [], sharedSkills: { a: 1 } };

test('the older form becomes the default binding of the present one', () => {
  const remembered = { address: '10.0.0.1', serialNumber: 's' };
  const { sharedSkills, ...binding } = flat;
  expect(rootOwnership({ ...flat, remembered })).toEqual({
    schemaVersion: 1,
    sharedSkills,
    deviceBox: remembered,
    profileBindings: { default: binding },
  });
  expect(rootOwnership({ ...flat, remembered, deviceBox: 'kept' }).deviceBox).toBe('kept');
});

test.each([
  [{ ...flat, schemaVersion: '1' }],
  [[flat]],
  [{ schemaVersion: 1, profileBindings: null }],
  [{ schemaVersion: 1, profileBindings: [] }],
  [{ schemaVersion: 1, models: [] }],
])('no manifest: %j', (document) => {
  expect(() => rootOwnership(document)).toThrow('manifest-invalid');
});

test("a named profile's own file counts until the root has an entry for it", () => {
  const [root, work] = [home.path(), home.path('profiles', 'work')];
  expect(profileOwnership(root, work)).toEqual(emptyBinding());
  home.write('profiles/work/intranet-managed.json', JSON.stringify(flat));
  home.write('intranet-managed.json', '{"schemaVersion": 1, "profileBindings": {}}');
  expect(profileOwnership(root, root)).toEqual(emptyBinding());
  expect(profileOwnership(root, work)).toMatchObject({ models: [owner] });
  home.write('intranet-managed.json', '{"schemaVersion": 1, "profileBindings": {"work": {"models": []}}}');
  expect(profileOwnership(root, work)).toEqual({ models: [] });
});

test('a clone leaves the box where an earlier version has noted it', () => {
  home.write('profiles/work/intranet-managed.json', JSON.stringify({ ...flat, remembered: { address: '10.0.0.1' } }));
  home.write('intranet-managed.json', '{"schemaVersion": 1, "profileBindings": {}}');
  inheritOwnership('copy', 'work');
  expect(readSharedBox(home.path())).toBeUndefined();
});

test.each([
  ['.', 'default'],
  ['profiles/..', 'default'],
  ['profiles/work', 'work'],
  ['profiles', null],
  ['profiles/work/deep', null],
  ['work', null],
  ['..', null],
])('the key of the folder %s', (folder, key) => {
  const ask = () => boxProfileKey(home.path(), home.path(folder));
  if (key) expect(ask()).toBe(key);
  else expect(ask).toThrow('profile-outside-root');
});

test.each([
  [{ models: [owner, owner] }, 'manifest-owner-duplicate'],
  [{ models: [{ ...owner, groupKey: undefined }] }, 'manifest-text-invalid'],
  [{ models: [{ ...owner, key: '__proto__' }] }, 'manifest-key-invalid'],
  [{ models: ['x'] }, 'manifest-record-invalid'],
  [{ activeBoxSerial: 1 }, 'manifest-invalid'],
])('a binding that nobody may plan with: %j', (change, message) => {
  expect(checkedManifest({ ...flat, mcpServers: [{ ...owner, name: 'n' }] })).toMatchObject({ models: [owner] });
  expect(() => checkedManifest({ ...flat, ...change })).toThrow(message);
});
