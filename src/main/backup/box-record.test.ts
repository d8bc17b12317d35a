import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { managedProviderKeys, recordOwnership } from '../box-manifest/index.ts';
import { emptyBinding } from '../box-manifest/manifest.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { profileHome } from '../profile-paths/index.ts';
import { adoptBoxRecord, packBoxRecord } from './box-record.ts';

const home = useTestHome();
const manifest = () => join(profileHome('default'), 'intranet-managed.json');
const owning = (key: string) => ({
  ...emptyBinding(),
  activeBoxSerial: 's',
  models: [{ key, boxSerialNumber: 's', groupKey: null }],
});

test('on a new machine the entries of a box are still the box’s', () => {
  home.write('config.yaml', '');
  recordOwnership('default', owning('quorvel-box'));
  packBoxRecord('default');
  rmSync(manifest());
  adoptBoxRecord('default');
  expect(managedProviderKeys('default')).toEqual(['quorvel-box']);
});

test('files from before the box own nothing of it, and other profiles keep their record', () => {
  home.write('profiles/work/config.yaml', '');
  packBoxRecord('work');
  expect(existsSync(manifest())).toBe(false);
  for (const profile of ['default', 'work']) recordOwnership(profile, owning(profile));
  adoptBoxRecord('work');
  adoptBoxRecord('default'); // Its archive had none.
  expect(['default', 'work'].map(managedProviderKeys)).toEqual([['default'], []]);
});
