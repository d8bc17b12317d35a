import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf, listOf } from '../../../shared/record.ts';
import {
  connectedBox,
  emptyBinding,
  type ManagedBinding,
  manifestFile,
  type OwnershipManifest,
  parseManifest,
  profileOwnership,
  rootOwnership,
} from '../../box-manifest/index.ts';
import { digest, type FileImage, fileBytes, isReadOnly, openYaml, settledBytes } from '../../shared-files/index.ts';
import { checkFoldersIfThere, exists, subfolders, textOf } from '../disk.ts';
import { planManagedDisconnect } from '../planner/disconnect.ts';
import { forgetLeftRoutes } from '../planner/entries.ts';
import { hasIndependentSecretDefinition, planSecrets } from '../planner/secret-lines.ts';
import { referencesOf } from '../planner/services.ts';
import { check } from '../wire/fields.ts';
import { readState } from './state.ts';
import {
  disconnectFile,
  isProfileKey,
  newStageName,
  type ProfileFile,
  profileFolder,
  type SkillDisconnect,
  type SkillMove,
  type SkillUpdate,
  skillJournalFile,
  skillPlaces,
  stageFolder,
  treeHash,
} from './update.ts';

type Leaving = SkillUpdate & { disconnect: SkillDisconnect };

/** The connected box's document. Throws "recovery-required", or "identity-changed" for another box than that. */
function readConnected(root: string, serial: string) {
  check(!exists(skillJournalFile(root)), 'recovery-required');
  const bytes = fileBytes(manifestFile(root));
  const document = rootOwnership(parseManifest(bytes));
  check(connectedBox(document)?.serialNumber === serial, 'identity-changed');
  return { document, state: readState(document), expectedManifest: digest(bytes) ?? null };
}

/**
 * Works out how all that this box brought leaves the data root, and what is left there of boxes before it. It writes
 * nothing but an empty stage. Throws also what can't be read or planned.
 */
export async function prepareDisconnect(root: string, serial: string): Promise<Leaving> {
  const { document, state, expectedManifest } = readConnected(root, serial);
  const { installed = [], installResults = [], observedAt = new Date().toISOString() } = state ?? {};
  const kept = installed.filter(({ boxSerialNumber }) => boxSerialNumber !== serial);
  const next = { observedAt, installed: kept, installResults: kept.length > 0 ? installResults : [] };
  const stage = newStageName();
  const moves: SkillMove[] = [];
  for (const { id, boxSerialNumber } of installed) {
    if (boxSerialNumber === serial)
      moves.push({ id, before: await treeHash(skillPlaces(root, stage, id).installed), after: null });
  }

  const planned = planProfiles(root, document, null, kept.length === 0);
  delete document.deviceBox;
  delete document.remembered;
  delete document.allowed;
  document.sharedSkills = next;
  await mkdir(stageFolder(root, stage), { mode: 0o700 });
  return {
    stage,
    expectedState: JSON.stringify(state ?? null),
    next,
    moves,
    disconnect: { ...planned, expectedManifest, document },
  };
}

/** The profiles that still hold something of a box before this one. */
export function listExchanged(root: string, serial: string): string[] {
  const { document } = readConnected(root, serial);
  return involvedProfiles(document, gatherBindings(root, document), createFilePlan(root), serial);
}

/**
 * Works out how what the boxes before this one brought leaves one profile. The shared skills are this box's by now, and
 * stay listed.
 */
export async function prepareExchange(root: string, serial: string, profile: string): Promise<Leaving> {
  const { document, state, expectedManifest } = readConnected(root, serial);
  const planned = planProfiles(root, document, serial, false, profile);
  const stage = newStageName();
  await mkdir(stageFolder(root, stage), { mode: 0o700 });
  const next = state ?? { observedAt: new Date().toISOString(), installed: [], installResults: [] };
  const disconnect = { ...planned, expectedManifest, document };
  return { stage, expectedState: JSON.stringify(state ?? null), next, moves: [], disconnect };
}

const bindingOf = ({ profileBindings }: OwnershipManifest, profile: string) =>
  profileBindings[profile] ?? emptyBinding();

function involvedProfiles(
  document: OwnershipManifest,
  profiles: string[],
  files: ReturnType<typeof createFilePlan>,
  present: string | null,
): string[] {
  return profiles.filter(
    (profile) =>
      isInvolved(bindingOf(document, profile), present) ||
      holdsLeftRoute(files.read(profile, 'config.yaml'), present === null),
  );
}

/**
 * Rewrites the document's bindings, and answers the files that go with them. Only what `present` brought stays; `only`
 * names the one profile that it is about.
 */
function planProfiles(
  root: string,
  document: OwnershipManifest,
  present: string | null,
  dropsSkills: boolean,
  only?: string,
) {
  const all = gatherBindings(root, document);
  const files = createFilePlan(root);
  const remaining = new Map(all.map((profile) => [profile, files.read(profile, 'config.yaml')]));
  const involved = only === undefined ? involvedProfiles(document, all, files, present) : [only];
  const plans = involved.map((profile) => {
    const binding = bindingOf(document, profile);
    const plan = planManagedDisconnect(files.read(profile, 'config.yaml'), binding, present, dropsSkills);
    remaining.set(profile, plan.configYaml);
    files.write(profile, 'config.yaml', plan.configYaml);
    return { profile, wasActive: binding.activeBoxSerial !== present, ...plan };
  });

  /** Another profile may take a value from this one's `.env`, unless it surely has its own. */
  const isNeeded = (variable: string, holder: string) =>
    [...remaining].some(([profile, text]) => {
      const config = openYaml(text);
      if (!referencesOf(variable).some((reference) => JSON.stringify(config.get([])).includes(reference))) return false;
      if (profile === holder || config.get('secrets') !== undefined) return true;
      return !hasIndependentSecretDefinition(files.read(profile, '.env'), variable);
    });

  for (const { profile, wasActive, manifest: binding } of plans) {
    const removable = binding.secrets?.filter(
      (it) => it.boxSerialNumber !== present && !isNeeded(it.variable, profile),
    );
    // The lines in a file that is its owner's alone to change are theirs from now on.
    if (removable?.length && !isReadOnly(disconnectFile(root, { profile, name: '.env' })))
      files.write(profile, '.env', planSecrets(files.read(profile, '.env'), removable, [], '', 'disconnect').env);
    binding.secrets &&= binding.secrets.filter(({ boxSerialNumber }) => boxSerialNumber === present);
    binding.packages &&= binding.packages.filter(({ boxSerialNumber }) => boxSerialNumber === present);
    if (binding.remembered?.serialNumber !== present) delete binding.remembered;
    if (wasActive) delete binding.sourceDigest;
    document.profileBindings[profile] = binding;
  }
  return { profiles: plans.map(({ profile }) => profile), references: files.references(), files: files.written() };
}

/**
 * Takes in the bindings that earlier versions kept in the profiles, drops those of deleted ones, and names all profiles but
 * those that no box has touched and no engine can read.
 */
function gatherBindings(root: string, document: OwnershipManifest): string[] {
  const { profileBindings } = document;
  checkFoldersIfThere(join(root, 'profiles'));
  const named = subfolders(join(root, 'profiles')).filter((name) => name !== 'default' && isProfileKey(name));
  for (const profile of named) {
    const folder = profileFolder(root, profile);
    if (exists(manifestFile(folder))) profileBindings[profile] = profileOwnership(root, folder);
  }
  for (const profile of Object.keys(profileBindings)) {
    if (!exists(profileFolder(root, profile))) delete profileBindings[profile];
  }
  const all = new Set([...Object.keys(profileBindings), ...named, 'default']);
  return [...all].filter((profile) => isInvolved(bindingOf(document, profile), null) || isReadable(root, profile));
}

function isReadable(root: string, profile: string): boolean {
  try {
    openYaml(textOf(settledBytes(disconnectFile(root, { profile, name: 'config.yaml' })), profile));
    return true;
  } catch {
    return false;
  }
}

/** Whether a box other than `present` has left something there. A damaged record costs only its own profile. */
function isInvolved(binding: ManagedBinding, present: string | null): boolean {
  const { activeBoxSerial, models, mcpServers, secrets, skillDirectory } = binding;
  const owners = [models, mcpServers, secrets].flatMap(listOf).map((owner) => fieldsOf(owner).boxSerialNumber);
  const hasSkillsOnly = present === null && skillDirectory !== undefined;
  return hasSkillsOnly || [activeBoxSerial ?? present, ...owners].some((serial) => serial !== present);
}

/** An earlier version may have left one, also where no box has anything else. */
function holdsLeftRoute(configYaml: string, disconnected: boolean): boolean {
  try {
    const config = openYaml(configYaml);
    forgetLeftRoutes(config, disconnected);
    return config.text() !== configYaml;
  } catch {
    return false; // No engine can read it either.
  }
}

/**
 * Each file is read once, and whatever was read must still be the same when the plan is carried out. Links may make one
 * file of several profiles': each change then builds on the one before.
 */
function createFilePlan(root: string) {
  const seen = new Map<string, ProfileFile & { before: FileImage; after?: Uint8Array }>();

  function look(file: ProfileFile) {
    const path = disconnectFile(root, file);
    const known = seen.get(path) ?? { ...file, before: settledBytes(path) };
    seen.set(path, known);
    return known;
  }

  function read(profile: string, name: ProfileFile['name']): string {
    const { before, after } = look({ profile, name });
    return textOf(after ?? before, name);
  }

  return {
    read,
    write(profile: string, name: ProfileFile['name'], text: string): void {
      if (text !== read(profile, name)) look({ profile, name }).after = Buffer.from(text);
    },
    written: () => [...seen.values()].flatMap(({ after, ...file }) => (after ? { ...file, after } : [])),
    references: () =>
      [...seen.values()].map(({ profile, name, before }) => ({ profile, name, digest: digest(before) ?? null })),
  };
}
