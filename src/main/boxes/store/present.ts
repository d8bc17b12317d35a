import { join } from 'node:path';
import {
  boxProfileKey,
  checkedManifest,
  connectedBox,
  type ManagedBinding,
  manifestBytes,
  manifestFile,
  type OwnershipManifest,
  parseManifest,
  profileOwnership,
  rootOwnership,
} from '../../box-manifest/index.ts';
import { type FileImage, fileBytes, openYaml, settledBytes } from '../../shared-files/index.ts';
import { followBox } from '../consent/moved.ts';
import { removeRefused } from '../consent/refusals.ts';
import { textOf } from '../disk.ts';
import { sameJson } from '../same-json.ts';

export interface ProfilePlace {
  root: string;
  profileDir: string;
}

interface FileChange {
  file: string;
  before: FileImage;
  after: Uint8Array;
}

/** `env.after` is missing when `.env` keeps its bytes. */
export interface Changes {
  env: Omit<FileChange, 'after'> & { after?: Uint8Array };
  config: FileChange;
  manifest: FileChange;
}

/** What a profile's files say, or are to say. */
interface ProfileTexts {
  configYaml: string;
  env: string;
  binding: ManagedBinding;
}

/**
 * The texts that every plan begins with, and the changes that others would be. Whatever a plan then leaves as it was,
 * nothing forbidden stays, and nothing leads to where the box has been.
 */
export function readPresent({ root, profileDir }: ProfilePlace, serial: string, address?: string) {
  const read = (name: string) => ({ file: join(profileDir, name), before: settledBytes(join(profileDir, name)) });
  const [envFile, configFile] = [read('.env'), read('config.yaml')];
  const manifest = { file: manifestFile(root), before: fileBytes(manifestFile(root)) };
  const stored = parseManifest(manifest.before);
  const oldEnv = textOf(envFile.before, envFile.file);

  const binding = checkedManifest(profileOwnership(root, profileDir));
  const config = openYaml(textOf(configFile.before, configFile.file));
  const env = removeRefused(config, binding, oldEnv);
  const wasAt = binding.boxAddress ?? connectedBox(stored)?.address ?? '';
  followBox(config, binding, serial, wasAt, address ?? wasAt);
  if (address) binding.boxAddress = address;

  function changesTo(next: ProfileTexts, more: Partial<OwnershipManifest> = {}): Changes {
    const document = { ...rootOwnership(stored), ...more };
    document.profileBindings[boxProfileKey(root, profileDir)] = next.binding;
    const isSame = manifest.before && sameJson(stored, document);
    return {
      env: { ...envFile, after: next.env === oldEnv ? undefined : Buffer.from(next.env) },
      config: { ...configFile, after: Buffer.from(next.configYaml) },
      manifest: { ...manifest, after: isSame && manifest.before ? manifest.before : manifestBytes(document) },
    };
  }

  return { texts: { configYaml: config.text(), env, binding }, changesTo };
}
