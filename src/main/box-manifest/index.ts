/** The record of what an appliance wrote into the profiles of a data root. */

export {
  boxProfileKey,
  checkedManifest,
  clonedOwnership,
  type DeviceBox,
  inheritOwnership,
  type ManagedBinding,
  managedProviderKeys,
  type OwnershipManifest,
  profileOwnership,
  recordOwnership,
  rootOwnership,
} from './managed-ownership.ts';
export {
  checkedBox,
  connectedBox,
  manifestBytes,
  manifestFile,
  parseManifest,
  readManifest,
  readSharedBox,
  type StoredManifest,
} from './manifest.ts';
