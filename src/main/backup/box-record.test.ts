/*
 * Follows the record of what a box owns from the data root into a profile's folder and back.
 * Packing writes a copy there, renaming it imitates the import, and adopting records it again for
 * that profile alone. The order matters, as a record written after the copy was brought wins at
 * the next start.
 */
import { existsSync, renameSync, rmSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { managedProviderKeys, profileOwnership, readSharedBox, recordOwnership } from '../box-manifest/index.ts';
import { emptyBinding } from '../box-manifest/manifest.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { profileHome } from '../profile-paths/index.ts';
import { adoptBoxRecord, adoptLeftBoxRecords, packBoxRecord } from './box-record.ts';
import { BOX_RECORD, BROUGHT_BOX_RECORD } from './contents/names.ts';

const home = useTestHome();
/**
 * A function, since it has to find the data root of the test that is running.
 */
const manifest = () => join(profileHome('default'), 'intranet-managed.json');
const owning = (key: string) => ({
  ...emptyBinding(),
  activeBoxSerial: 's',
  models: [{ key, boxSerialNumber: 's', groupKey: null }],
});

/** What an import makes of a backup's copy. */
const bring = (profile: string) =>
  renameSync(join(profileHome(profile), BOX_RECORD), join(profileHome(profile), BROUGHT_BOX_RECORD));

test('on a new machine the entries of a box are still the box’s', () => {
  home.write('config.yaml', '');
  recordOwnership('default', owning('quorvel-box'));
  packBoxRecord('default');
  bring('default');
  // The record lies outside what was packed; without it this is a machine that has never seen the
  // box.
  rmSync(manifest());
  adoptBoxRecord('default');
  expect(managedProviderKeys('default')).toEqual(['quorvel-box']);
});

test('a backup leads to no box by itself: which one it was is known, but not where', () => {
  home.write('config.yaml', '');
  const stranger = { address: '10.0.0.9', serialNumber: 's' };
  home.write(BROUGHT_BOX_RECORD, JSON.stringify({ ...emptyBinding(), remembered: stranger }));
  adoptBoxRecord('default');
  // A remembered box would be connected to by itself, so that part is dropped on the way in.
  expect(profileOwnership(home.path(), home.path()).remembered).toBeUndefined();
  home.write(BROUGHT_BOX_RECORD, JSON.stringify({ ...owning('quorvel-box'), boxAddress: '10.0.0.9' }));
  adoptBoxRecord('default');
  expect(readSharedBox(home.path())).toEqual({ address: '', serialNumber: 's' });
});

test('files from before the box own nothing of it, and other profiles keep their record', () => {
  home.write('profiles/work/config.yaml', '');
  // Nothing is recorded yet, so this copy is empty. Adopting it later must clear what 'work' owns
  // by then.
  packBoxRecord('work');
  bring('work');
  expect(existsSync(manifest())).toBe(false);
  for (const profile of ['default', 'work']) recordOwnership(profile, owning(profile));
  adoptBoxRecord('work');
  adoptBoxRecord('default'); // Its archive had none.
  expect(['default', 'work'].map(managedProviderKeys)).toEqual([['default'], []]);
});

test('what an import brought that outlived Quorvel counts at the next start, unless a box came in between', async () => {
  home.write('profiles/work/config.yaml', '');
  recordOwnership('work', owning('then'));
  packBoxRecord('work');
  // Sets the time of the record by hand. Time 0 makes a brought copy newer; 9000 ms ahead makes it
  // older.
  const left = async (writtenAt: Date) => {
    recordOwnership('work', owning('now'));
    utimesSync(manifest(), writtenAt, writtenAt);
    await adoptLeftBoxRecords();
    return managedProviderKeys('work');
  };
  expect(await left(new Date(0))).toEqual(['now']); // only that of a backup
  bring('work');
  expect(await left(new Date(0))).toEqual(['then']);
  packBoxRecord('work');
  bring('work');
  expect(await left(new Date(Date.now() + 9000))).toEqual(['now']);
  expect(existsSync(home.path('profiles/work', BROUGHT_BOX_RECORD))).toBe(false);
});
