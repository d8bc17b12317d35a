import { join } from 'node:path';
import { isRecord } from '../../shared/record.ts';
import { type FileImage, fileBytes } from '../shared-files/index.ts';
import { type DeviceBox, emptyBinding, rootOwnership } from './managed-ownership.ts';

/** The ownership manifest as it is stored, in today's form or the older one. */
export type StoredManifest = Record<string, unknown>;

/** Of a data root; earlier versions also kept one in each named profile. */
export const manifestFile = (folder: string) => join(folder, 'intranet-managed.json');

export const manifestBytes = (document: object) => Buffer.from(`${JSON.stringify(document, null, 2)}\n`);

/** Throws "manifest-invalid", or a `SyntaxError`. */
export function parseManifest(bytes: FileImage): StoredManifest {
  const document = bytes ? JSON.parse(Buffer.from(bytes).toString('utf8')) : emptyBinding();
  rootOwnership(document);
  return document;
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
