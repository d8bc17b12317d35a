import { join } from 'node:path';
import { isRecord } from '../../shared/record.ts';
import { type FileImage, fileBytes, isMapping } from '../shared-files/index.ts';

/** What a box on the network wrote into one profile. Whatever isn't listed here belongs to the user. */
export interface ManagedBinding {
  schemaVersion: 1;
  /** The box whose configuration is applied; null when there is none. */
  activeBoxSerial: string | null;
  models: { key: string; boxSerialNumber: string; groupKey: string | null }[];
  /** `secretEnv`: the variables that the entry may name; earlier versions didn't note them. */
  mcpServers: { key: string; boxSerialNumber: string; name: string; secretEnv?: string[] }[];
  secrets?: { variable: string; boxSerialNumber: string; revision: unknown; consumers: string[]; lineHash: string }[];
  packages?: Record<string, unknown>[];
  skillDirectory?: string;
  /** The lists and mappings of `config.yaml` that had to be made for it, with what stood there before. */
  madeContainers?: Record<string, 'missing' | 'blank'>;
  sourceDigest?: string;
  /** Where the box was when these entries were written. */
  boxAddress?: string;
  remembered?: DeviceBox;
}

export interface DeviceBox {
  address: string;
  serialNumber: string;
}

/** One thing that the user lets a box do. */
export interface AllowedOffer {
  part: string;
  id: string;
}

/** The ownership manifest of a data root. Fields that this version doesn't know stay in it. */
export interface OwnershipManifest {
  schemaVersion: 1;
  profileBindings: Record<string, ManagedBinding>;
  deviceBox?: DeviceBox;
  /** For all profiles. Earlier versions kept no such record. */
  allowed?: { boxSerialNumber: string; offers: AllowedOffer[] };
  [other: string]: unknown;
}

/** Its name in the data root. */
export const MANIFEST = 'intranet-managed.json';
const BINDING_FIELDS = [
  'activeBoxSerial',
  'models',
  'mcpServers',
  'secrets',
  'packages',
  'skillDirectory',
  'boxAddress',
];

export function emptyBinding(): ManagedBinding {
  return { schemaVersion: 1, activeBoxSerial: null, models: [], mcpServers: [] };
}

/** The ownership manifest as it is stored, in today's form or the older one. */
export type StoredManifest = Record<string, unknown>;

/** Of a data root; earlier versions also kept one in each named profile. */
export const manifestFile = (folder: string) => join(folder, MANIFEST);

export const manifestText = (document: object) => `${JSON.stringify(document, null, 2)}\n`;

export const manifestBytes = (document: object) => Buffer.from(manifestText(document));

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

/** What stands in a manifest's file, unchecked; a missing one says that no box owns anything. */
export const documentIn = (bytes: FileImage): unknown =>
  bytes ? JSON.parse(Buffer.from(bytes).toString('utf8')) : emptyBinding();

/** Throws "manifest-invalid", or a `SyntaxError`. */
export function parseManifest(bytes: FileImage): StoredManifest {
  const document = documentIn(bytes);
  rootOwnership(document);
  return document as StoredManifest;
}

export const readManifest = (root: string) => parseManifest(fileBytes(manifestFile(root)));

/** A record of the connected box, or nothing. Throws "manifest-invalid" for a damaged one. */
export function checkedBox(box: unknown): DeviceBox | undefined {
  if (box === undefined || box === null) return undefined;
  const { address, serialNumber } = isRecord(box) ? box : {};
  if (typeof address !== 'string' || typeof serialNumber !== 'string' || !serialNumber)
    throw new Error('manifest-invalid');
  return { address, serialNumber };
}

export const connectedBox = (manifest: StoredManifest) => checkedBox(manifest.deviceBox ?? manifest.remembered);

/** The box that this data root is connected to. */
export const readSharedBox = (root: string) => connectedBox(readManifest(root));
