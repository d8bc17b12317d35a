/**
 * What is to become of each gateway, which no process tells: one record in the data root, since gateways outlive a run of the
 * application. Nobody notes there that one was ended.
 */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { textWhenFree } from '../../../platform/files/index.ts';
import { fieldsOf } from '../../../shared/record.ts';
import { enginePaths, profileExists } from '../../profile-paths/index.ts';
import { isReadOnly, parseJson, safeWriteFile } from '../../shared-files/index.ts';

/** "stopped" is the user's word alone, and only the user takes it back. */
type GatewayWish = 'wanted' | 'stopped';

interface GatewayNote {
  /** Nothing while nobody has said anything. */
  wish?: GatewayWish | undefined;
  /** It runs on earlier settings than the saved ones. */
  isOutdated?: true | undefined;
}

type Notes = Record<string, GatewayNote>;

const notesFile = () => join(enginePaths.OSTREL_HOME, 'desktop-gateways.json');

/** What a full disk didn't take. */
let unwritten: { file: string; notes: Notes } | undefined;

function read(): Notes {
  const file = notesFile();
  if (unwritten?.file === file) return unwritten.notes;
  try {
    return fieldsOf(parseJson(textWhenFree(file))) as Notes;
  } catch {
    return {}; // there is none yet
  }
}

/** Whether it is on the disk. It holds in any case, for as long as this run lives. */
function write(notes: Notes): boolean {
  const file = notesFile();
  try {
    if (isReadOnly(file)) chmodSync(file, 0o600); // nobody else has a use for it
    safeWriteFile(file, JSON.stringify(notes));
    unwritten = undefined;
    return true;
  } catch (error) {
    if (!unwritten) console.warn('[gateway] what is to become of the gateways is not on the disk:', error);
    unwritten = { file, notes };
    return false;
  }
}

function note(profile: string, change: GatewayNote): void {
  const notes = read();
  const { wish, isOutdated } = notes[profile] ?? {};
  const changed = { wish, isOutdated, ...change };
  if (changed.wish !== wish || changed.isOutdated !== isOutdated) write({ ...notes, [profile]: changed });
}

/** A full disk takes no note, and no gateway could be started on it. */
export const canNote = (): boolean => write(read());

/** The next run is to know it, too. True when the disk had no room until now. */
export const writeWhatIsLeft = (): boolean => unwritten !== undefined && write(read());

export const gatewayWish = (profile: string): GatewayWish | undefined => read()[profile]?.wish;

export const noteWish = (profile: string, wish: GatewayWish | undefined): void => note(profile, { wish });

/** Their settings have changed since they were started, so they are renewed once they are idle. */
export const outdatedGateways = {
  all: () => Object.keys(read()).filter((profile) => outdatedGateways.has(profile) && profileExists(profile)),
  has: (profile: string) => read()[profile]?.isOutdated === true,
  add: (profile: string) => note(profile, { isOutdated: true }),
  remove: (profile: string) => note(profile, { isOutdated: undefined }),
};

/** For a profile that is deleted: another one may get its name. */
export function forgetGatewayNotes(profile: string): void {
  const { [profile]: forgotten, ...others } = read();
  if (forgotten) write(others);
}
