import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  connectedBox,
  type ManagedBinding,
  manifestFile,
  type OwnershipManifest,
  parseManifest,
  profileOwnership,
  rootOwnership,
} from '../../box-manifest/index.ts';
import { digest, type FileImage, fileBytes, openYaml, settledBytes } from '../../shared-files/index.ts';
import { checkFoldersIfThere, exists, subfolders, textOf } from '../disk.ts';
import { planManagedDisconnect } from '../planner/disconnect.ts';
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

/**
 * Works out how all that a box brought leaves the data root. It writes nothing but an empty stage. Throws
 * "recovery-required", "identity-changed" for another box than the connected one, or what can't be read or planned.
 */
export async function prepareDisconnect(
  root: string,
  serial: string,
): Promise<SkillUpdate & { disconnect: SkillDisconnect }> {
  check(!exists(skillJournalFile(root)), 'recovery-required');
  const bytes = fileBytes(manifestFile(root));
  const document = rootOwnership(parseManifest(bytes));
  check(connectedBox(document)?.serialNumber === serial, 'identity-changed');

  const state = readState(document);
  const { installed = [], installResults = [], observedAt = new Date().toISOString() } = state ?? {};
  const kept = installed.filter(({ boxSerialNumber }) => boxSerialNumber !== serial);
  const next = { observedAt, installed: kept, installResults: kept.length > 0 ? installResults : [] };
  const stage = newStageName();
  const moves: SkillMove[] = [];
  for (const { id, boxSerialNumber } of installed) {
    if (boxSerialNumber === serial)
      moves.push({ id, before: await treeHash(skillPlaces(root, stage, id).installed), after: null });
  }

  const planned = planProfiles(root, document, serial, kept.length === 0);
  delete document.deviceBox;
  delete document.remembered;
  delete document.allowed;
  document.sharedSkills = next;
  await mkdir(stageFolder(root, stage), { mode: 0o700 });
  const disconnect = { ...planned, expectedManifest: digest(bytes) ?? null, document };
  return { stage, expectedState: JSON.stringify(state ?? null), next, moves, disconnect };
}

/** Rewrites the document's bindings, and answers the files that go with them. */
function planProfiles(root: string, document: OwnershipManifest, serial: string, dropsSkills: boolean) {
  const all = gatherBindings(root, document);
  const files = createFilePlan(root);
  const remaining = new Map(all.map((profile) => [profile, files.read(profile, 'config.yaml')]));
  const involved = Object.entries(document.profileBindings).filter(([, binding]) => isInvolved(binding, serial));
  const plans = involved.map(([profile, binding]) => {
    const plan = planManagedDisconnect(files.read(profile, 'config.yaml'), binding, serial, dropsSkills);
    remaining.set(profile, plan.configYaml);
    files.write(profile, 'config.yaml', plan.configYaml);
    return { profile, wasActive: binding.activeBoxSerial === serial, ...plan };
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
    const removable = binding.secrets?.filter((it) => it.boxSerialNumber === serial && !isNeeded(it.variable, profile));
    if (removable?.length)
      files.write(profile, '.env', planSecrets(files.read(profile, '.env'), removable, [], serial, 'disconnect').env);
    binding.secrets &&= binding.secrets.filter(({ boxSerialNumber }) => boxSerialNumber !== serial);
    binding.packages &&= binding.packages.filter(({ boxSerialNumber }) => boxSerialNumber !== serial);
    if (binding.remembered?.serialNumber === serial) delete binding.remembered;
    if (wasActive) delete binding.sourceDigest;
    document.profileBindings[profile] = binding;
  }
  return { profiles: plans.map(({ profile }) => profile), references: files.references(), files: files.written() };
}

/** Takes in the bindings that earlier versions kept in the profiles, drops those of deleted ones, and names all profiles. */
function gatherBindings(root: string, { profileBindings }: OwnershipManifest): string[] {
  checkFoldersIfThere(join(root, 'profiles'));
  const named = subfolders(join(root, 'profiles')).filter((name) => name !== 'default' && isProfileKey(name));
  for (const profile of named) {
    const folder = profileFolder(root, profile);
    if (exists(manifestFile(folder))) profileBindings[profile] = profileOwnership(root, folder);
  }
  for (const profile of Object.keys(profileBindings)) {
    if (!exists(profileFolder(root, profile))) delete profileBindings[profile];
  }
  return [...new Set([...Object.keys(profileBindings), ...named, 'default'])];
}

function isInvolved({ activeBoxSerial, models, mcpServers, secrets = [] }: ManagedBinding, serial: string): boolean {
  return (
    activeBoxSerial === serial || [...models, ...mcpServers, ...secrets].some((it) => it.boxSerialNumber === serial)
  );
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
