/**
 * An engine's release, as its maker hands it over: a folder with
 *
 *     install.sh, install.ps1         one for each system that it runs on
 *     offline-payload/ or .tar        what they install; the online edition can do without
 *     engine-release.json             { "ref": … }: what the release calls itself
 *     engine-startup-files.json       the files that prove the engine to the application, and the label of its proofs
 *     check-core-deps.py              looks whether the engine's packages are whole; core-dependency-gate.json vouches for it
 *     models-dev-snapshot.json        the public models, for a machine without a network
 *
 * The last three are optional. Everything is shipped as it came.
 *
 * `install.sh` is run with `OSTREL_INSTALL_DIR`, the folder that the engine's program goes into, `OSTREL_HOME` above it, and
 * `--offline --payload-dir DIR --skip-setup --branch REF`; for an update also with `--update-only --skip-browser`. It has
 * succeeded when it ends with 0 and the engine starts. `install.ps1` gets the same as `-Offline -PayloadDir …`.
 */
import { createHash } from 'node:crypto';
import { cpSync, existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf, jsonOf, listOf, textOf } from '../src/shared/record.ts';

export const INSTALLERS = ['install.sh', 'install.ps1'] as const;
const PAYLOADS = ['offline-payload.tar', 'offline-payload'];
const FACTS = [
  'engine-startup-files.json',
  'check-core-deps.py',
  'core-dependency-gate.json',
  'models-dev-snapshot.json',
];

export interface EngineRelease {
  folder: string;
  ref: string;
  /** Absent in a release for the online edition alone. */
  payload?: string;
}

const jsonIn = (folder: string, name: string) =>
  fieldsOf(existsSync(join(folder, name)) ? jsonOf(readFileSync(join(folder, name), 'utf8')) : undefined);

export const digestOf = (content: string | Buffer) => createHash('sha256').update(content).digest('hex');

/** `engineRef` is what the maker's settings call it; where both name it they must agree, which `releaseFaults` tells. */
export function readRelease(folder: string, engineRef = ''): EngineRelease {
  const payload = PAYLOADS.find((name) => existsSync(join(folder, name)));
  return { folder, ref: engineRef || textOf(jsonIn(folder, 'engine-release.json').ref), ...(payload && { payload }) };
}

/** The first start-up file that the payload's manifest knows with another digest. */
function unlikePayload(folder: string, startUp: unknown): string | undefined {
  const { files } = jsonIn(join(folder, 'offline-payload'), 'payload-manifest.json');
  const digests = new Map(listOf(files).map((file) => [fieldsOf(file).path, fieldsOf(file).sha256]));
  const other = listOf(startUp)
    .map(fieldsOf)
    .find(({ path, sha256 }) => (digests.get(path) ?? sha256) !== sha256);
  return other && textOf(other.path);
}

/** Why the release can't be shipped. */
export function releaseFaults(
  { folder, ref, payload }: EngineRelease,
  needs: { installer: (typeof INSTALLERS)[number]; payload: boolean },
): string[] {
  const own = textOf(jsonIn(folder, 'engine-release.json').ref);
  const { label, files } = jsonIn(folder, 'engine-startup-files.json');
  const gate = jsonIn(folder, 'core-dependency-gate.json').sha256;
  const checker = join(folder, 'check-core-deps.py');
  const other = unlikePayload(folder, files);
  const faults = {
    [`it has no ${needs.installer}`]: !existsSync(join(folder, needs.installer)),
    'it has neither offline-payload/payload-manifest.json nor offline-payload.tar':
      needs.payload &&
      (!payload || (payload === 'offline-payload' && !existsSync(join(folder, payload, 'payload-manifest.json')))),
    'nothing names it: neither "ref" in its engine-release.json nor engineRef in the settings': !ref,
    [`"${ref}" can't be part of an address`]: ref !== '' && !/^\w[\w.+-]*$/.test(ref),
    [`it calls itself ${own}, and the settings (engineRef) ${ref}`]: own !== '' && own !== ref,
    'its engine-startup-files.json lacks "label" or "files"': !textOf(label) || listOf(files).length === 0,
    [`its engine-startup-files.json describes another ${other} than its payload, so no chat would count as the user's`]:
      other !== undefined,
    "its core-dependency-gate.json doesn't vouch for its check-core-deps.py":
      existsSync(checker) && digestOf(readFileSync(checker)) !== gate,
  };
  return Object.entries(faults).flatMap(([fault, present]) => (present ? [fault] : []));
}

export const installerDigests = ({ folder }: EngineRelease): Record<string, string> =>
  Object.fromEntries(
    INSTALLERS.filter((name) => existsSync(join(folder, name))).map((name) => [
      name,
      digestOf(readFileSync(join(folder, name))),
    ]),
  );

/** A running application may be reading what is already there. */
const differs = (from: string, to: string) =>
  !existsSync(to) || statSync(from).isDirectory() || !readFileSync(from).equals(readFileSync(to));

/** Puts into an application's resources what it needs of the release. The online edition gets its installer elsewhere. */
export function layOutRelease({ folder, payload }: EngineRelease, resources: string, withEngine: boolean): void {
  // The payload last: its manifest says that the rest is there.
  for (const name of [...FACTS, ...(withEngine ? [...INSTALLERS, payload ?? ''] : [])])
    if (name && existsSync(join(folder, name)))
      cpSync(join(folder, name), join(resources, name), { recursive: true, filter: differs });
}
