import { relative, resolve, sep } from 'node:path';
import { enginePaths, profileHome } from '../profile-paths/index.ts';
import { fileBytes, isMapping, publishIfUnchanged } from '../shared-files/index.ts';
import {
  connectedBox,
  documentIn,
  emptyBinding,
  MANIFEST,
  type ManagedBinding,
  manifestFile,
  manifestText,
  rootOwnership,
} from './manifest.ts';

/** The name under which a profile's binding is kept. Throws "profile-outside-root" for any other folder. */
export function boxProfileKey(root: string, profileFolder: string): string {
  const path = relative(resolve(root), resolve(profileFolder));
  if (path === '') return 'default';
  const [parent, name, ...deeper] = path.split(sep);
  if (parent !== 'profiles' || !name || name === '..' || deeper.length > 0) throw new Error('profile-outside-root');
  return name;
}

/** One profile's binding as it is stored: whoever uses a field of it checks the field's type first. */
export function profileOwnership(root: string, profileFolder: string): ManagedBinding {
  const manifest = rootOwnership(documentIn(fileBytes(manifestFile(root))));
  const key = boxProfileKey(root, profileFolder);
  if (Object.hasOwn(manifest.profileBindings, key)) return manifest.profileBindings[key] as ManagedBinding;
  // A clone begins with its binding in its own folder, where earlier versions kept that of every named profile.
  const own = key === 'default' ? undefined : fileBytes(manifestFile(profileFolder));
  return (documentIn(own) ?? emptyBinding()) as ManagedBinding;
}

/**
 * For a profile that is about to be made: what a box owns in the source of a clone, it owns in the clone too, and
 * nothing is left of a deleted namesake. Throws when the manifest can't be read or written.
 */
export function inheritOwnership(profile: string, source?: string | null): void {
  recordOwnership(profile, source ? profileOwnership(enginePaths.OSTREL_HOME, profileHome(source)) : emptyBinding());
}

/**
 * Puts a binding in place of the profile's. Its box becomes that of a data root without one, as on a new computer after an
 * import: else nobody could disconnect it. Where it is, the user says anew: whoever made the backup must not have this
 * computer call them. Throws when the manifest can't be read or written.
 */
export function recordOwnership(profile: string, binding: ManagedBinding): void {
  const file = manifestFile(enginePaths.OSTREL_HOME);
  const before = fileBytes(file);
  if (!before && !binding.activeBoxSerial) return;
  const manifest = rootOwnership(documentIn(before));
  manifest.profileBindings = { ...manifest.profileBindings, [profile]: binding };
  const { activeBoxSerial: serialNumber, remembered } = binding;
  // An earlier version noted in the binding itself where the box is, which a clone brings along.
  if (serialNumber && !remembered && !connectedBox(manifest)) manifest.deviceBox = { address: '', serialNumber };
  if (!publishIfUnchanged(file, before, manifestText(manifest))) throw new Error('manifest-changed');
}

/**
 * The file that a copy of this profile needs, by its name. Without it, what a box wrote would count as the user's
 * there: in the way of every update, and left behind with its secrets by a disconnect.
 */
export function clonedOwnership(source: string): Record<string, string> {
  try {
    const binding = profileOwnership(enginePaths.OSTREL_HOME, profileHome(source));
    return binding.activeBoxSerial ? { [MANIFEST]: manifestText(binding) } : {};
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
