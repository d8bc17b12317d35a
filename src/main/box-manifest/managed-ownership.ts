import { join, relative, resolve, sep } from 'node:path';
import { enginePaths, profileHome } from '../profile-paths/index.ts';
import { fileBytes, isMapping, publishIfUnchanged } from '../shared-files/index.ts';

/** What a box on the network wrote into one profile. Whatever isn't listed here belongs to the user. */
export interface ManagedBinding {
  schemaVersion: 1;
  /** The box whose configuration is applied; null when there is none. */
  activeBoxSerial: string | null;
  models: { key: string; boxSerialNumber: string; groupKey: string | null }[];
  mcpServers: { key: string; boxSerialNumber: string; name: string }[];
  secrets?: { variable: string; boxSerialNumber: string; revision: unknown; consumers: string[]; lineHash: string }[];
  packages?: Record<string, unknown>[];
  skillDirectory?: string;
  /** The lists and mappings of `config.yaml` that had to be made for it, with what stood there before. */
  madeContainers?: Record<string, 'missing' | 'blank'>;
  sourceDigest?: string;
  remembered?: DeviceBox;
}

export interface DeviceBox {
  address: string;
  serialNumber: string;
}

/** The ownership manifest of a data root. Fields that this version doesn't know stay in it. */
export interface OwnershipManifest {
  schemaVersion: 1;
  profileBindings: Record<string, ManagedBinding>;
  deviceBox?: DeviceBox;
  [other: string]: unknown;
}

const MANIFEST = 'intranet-managed.json';
const BINDING_FIELDS = ['activeBoxSerial', 'models', 'mcpServers', 'secrets', 'packages', 'skillDirectory'];

export function emptyBinding(): ManagedBinding {
  return { schemaVersion: 1, activeBoxSerial: null, models: [], mcpServers: [] };
}

/** The name under which a profile's binding is kept. Throws "profile-outside-root" for any other folder. */
export function boxProfileKey(root: string, profileFolder: string): string {
  const path = relative(resolve(root), resolve(profileFolder));
  if (path === '') return 'default';
  const [parent, name, ...deeper] = path.split(sep);
  if (parent !== 'profiles' || !name || name === '..' || deeper.length > 0) throw new Error('profile-outside-root');
  return name;
}

/** A copy of a parsed manifest in today's form; the older one held the default profile's binding at its top level. */
export function rootOwnership(document: unknown): OwnershipManifest {
  if (!isMapping(document) || document.schemaVersion !== 1) throw new Error('manifest-invalid');
  const copy = structuredClone(document);
  if (Object.hasOwn(copy, 'profileBindings')) {
    if (!isMapping(copy.profileBindings)) throw new Error('manifest-invalid');
    return copy as OwnershipManifest;
  }
  if (!Array.isArray(copy.models) || !Array.isArray(copy.mcpServers)) throw new Error('manifest-invalid');
  const { remembered, ...fields } = copy;
  const entries = Object.entries(fields);
  const binding = {
    schemaVersion: 1,
    ...Object.fromEntries(entries.filter(([name]) => BINDING_FIELDS.includes(name))),
  };
  return {
    ...Object.fromEntries(entries.filter(([name]) => !BINDING_FIELDS.includes(name))),
    profileBindings: { default: binding },
    ...(remembered !== undefined && !fields.deviceBox && { deviceBox: remembered }),
  } as unknown as OwnershipManifest;
}

/** One profile's binding as it is stored: whoever uses a field of it checks the field's type first. */
export function profileOwnership(root: string, profileFolder: string): ManagedBinding {
  const manifest = rootOwnership(readJson(join(root, MANIFEST)) ?? emptyBinding());
  const key = boxProfileKey(root, profileFolder);
  if (Object.hasOwn(manifest.profileBindings, key)) return manifest.profileBindings[key] as ManagedBinding;
  // A clone begins with its binding in its own folder, where earlier versions kept that of every named profile.
  const own = key === 'default' ? undefined : readJson(join(profileFolder, MANIFEST));
  return (own as ManagedBinding | undefined) ?? emptyBinding();
}

/**
 * For a profile that is about to be made: what a box owns in the source of a clone, it owns in the clone too, and
 * nothing is left of a deleted namesake. Throws when the manifest can't be read or written.
 */
export function inheritOwnership(profile: string, source?: string | null): void {
  recordOwnership(profile, source ? profileOwnership(enginePaths.OSTREL_HOME, profileHome(source)) : emptyBinding());
}

/** Puts a binding in place of the profile's. Throws when the manifest can't be read or written. */
export function recordOwnership(profile: string, binding: ManagedBinding): void {
  const file = join(enginePaths.OSTREL_HOME, MANIFEST);
  const before = fileBytes(file);
  if (!before && !binding.activeBoxSerial) return;
  const manifest = rootOwnership(before ? JSON.parse(before.toString('utf8')) : emptyBinding());
  manifest.profileBindings = { ...manifest.profileBindings, [profile]: binding };
  if (!publishIfUnchanged(file, before, `${JSON.stringify(manifest, null, 2)}\n`)) throw new Error('manifest-changed');
}

/**
 * The file that a copy of this profile needs, by its name. Without it, what a box wrote would count as the user's
 * there: in the way of every update, and left behind with its secrets by a disconnect.
 */
export function clonedOwnership(source: string): Record<string, string> {
  try {
    const binding = profileOwnership(enginePaths.OSTREL_HOME, profileHome(source));
    return binding.activeBoxSerial ? { [MANIFEST]: `${JSON.stringify(binding, null, 2)}\n` } : {};
  } catch {
    return {}; // A damaged manifest proves nothing for the source either.
  }
}

/** The provider accounts of a profile that a box owns, and that the user's own changes so leave alone. */
export function managedProviderKeys(profile?: string | null): string[] {
  const { models } = profileOwnership(enginePaths.OSTREL_HOME, profileHome(profile));
  return Array.isArray(models) ? models.map(({ key }) => key) : [];
}

/** A copy of a binding that is fit to plan changes with. */
export function checkedManifest(binding: unknown): ManagedBinding {
  assertRecord(binding);
  const { schemaVersion, activeBoxSerial, models, mcpServers } = binding;
  const hasSerial = activeBoxSerial === null || typeof activeBoxSerial === 'string';
  if (schemaVersion !== 1 || !hasSerial) throw new Error('manifest-invalid');
  checkOwners(models, ({ groupKey }) => groupKey === null || assertSafeKey(groupKey));
  checkOwners(mcpServers, ({ name }) => assertSafeKey(name));
  return structuredClone(binding) as unknown as ManagedBinding;
}

function checkOwners(owners: unknown, checkRest: (owner: Record<string, unknown>) => unknown): void {
  if (!Array.isArray(owners)) throw new Error('manifest-invalid');
  const seen = new Set<unknown>();
  for (const owner of owners) {
    assertRecord(owner);
    assertSafeKey(owner.key);
    if (seen.has(owner.key)) throw new Error('manifest-owner-duplicate');
    seen.add(owner.key);
    assertText(owner.boxSerialNumber);
    checkRest(owner);
  }
}

function assertRecord(value: unknown): asserts value is Record<string, unknown> {
  if (!isMapping(value)) throw new Error('manifest-record-invalid');
}

function assertText(value: unknown): asserts value is string {
  if (typeof value !== 'string' || value.trim() === '') throw new Error('manifest-text-invalid');
}

/** A key that may stand in a configuration file without meaning anything else there. */
function assertSafeKey(value: unknown): asserts value is string {
  assertText(value);
  if (['__proto__', 'constructor', 'prototype'].includes(value) || /[\r\n\0]/.test(value))
    throw new Error('manifest-key-invalid');
}

function readJson(file: string): unknown {
  const text = fileBytes(file)?.toString('utf8');
  return text === undefined ? undefined : JSON.parse(text);
}
