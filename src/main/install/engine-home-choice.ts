import { dirname, join } from 'node:path';
import { textOf } from '../../shared/record.ts';
import { ostrelHomeOverrideFile, POINTER_FILE } from '../roots/index.ts';
import { prepareFileRemoval, prepareFileReplacement } from '../shared-files/index.ts';
import { validateInstallLayout } from './layout.ts';

/** Whether the folder holds an engine that could be used instead of installing one. */
export function validateOstrelHome(folder: string): boolean {
  const home = textOf(folder).trim();
  return home !== '' && validateInstallLayout(home);
}

/** Chooses the engine home of the next start, or the usual one when `home` is blank. All or nothing. */
export function setOstrelHomeOverride(home: string, userData: string, updateInFlight: boolean): boolean {
  const file = ostrelHomeOverrideFile(userData);
  if (updateInFlight || !file) return false;
  try {
    const content = Buffer.from(JSON.stringify({ ostrelHome: home.trim() }, null, 2));
    const choice = home.trim() ? prepareFileReplacement(file, content) : prepareFileRemoval(file);
    // Else the next start would go back to the data root of an identity.
    const pointer = prepareFileRemoval(join(dirname(file), POINTER_FILE));
    if (choice.publish() && pointer.publish()) return true;
    pointer.rollback();
    choice.rollback();
  } catch (error) {
    console.error('[engine-home] the choice can not be kept', error);
  }
  return false;
}
