/** The record of what a box wrote into the profiles of a data root. */

export {
  boxProfileKey,
  checkedManifest,
  clonedOwnership,
  inheritOwnership,
  managedProviderKeys,
  profileOwnership,
  recordOwnership,
} from './managed-ownership.ts';
export {
  type AllowedOffer,
  checkedBox,
  connectedBox,
  type DeviceBox,
  emptyBinding,
  type ManagedBinding,
  manifestBytes,
  manifestFile,
  type OwnershipManifest,
  parseManifest,
  readManifest,
  readSharedBox,
  rootOwnership,
  type StoredManifest,
} from './manifest.ts';
