/**
 * An engine's release, as its maker hands it over: a folder with
 *
 *     install.sh, install.ps1         one for each system that it runs on
 *     engine-startup-files.json       { "label": "…", "files": [{ "path": "ostrel_cli/main.py", "size": 1234, "sha256": "…" }] }
 *
 * and, where they are needed, with
 *
 *     engine-release.json             { "ref": "v1.2.0" }: its name, unless the maker's settings give it as `engineRef`
 *     offline-payload/                what the installers install; the online edition can do without
 *       payload-manifest.json         { "files": [{ "path": "ostrel_cli/main.py", "size": 1234, "sha256": "…" }] }: all of it
 *     offline-payload.tar             the same in one file, in place of the folder
 *     check-core-deps.py              looks whether the engine's packages are whole
 *     core-dependency-gate.json       { "schemaVersion": 1, "sha256": "…" }: vouches for that program, and goes with it
 *     models-dev-snapshot.json        { "PROVIDER": { "models": { … } } }: the engine's `models_dev_cache.json`, for a machine
 *                                     without a network
 *     pairing/pairing_runner.py       approves a messenger's contacts
 *     weixin-qr/weixin_qr_runner.py   signs in to Weixin
 *
 * Everything is shipped as it came. Each `path` is that of the installed file, below the engine's program folder.
 *
 * The start-up files prove the engine to the application: it hands its key only to an engine that has them all unchanged, so
 * they are those that run before the key is out of the environment. `ostrel_cli/web_server.py` can't be among them: the
 * application adds to it what a stock engine's chats lack. With the key the application signs what its user types, and
 * `label` is the text that the engine expects at the beginning of what was signed: `LABEL` in
 * `peers/engine/ostrel_cli/_desktop_initiator.py`. While either is wrong, no chat counts as the user's.
 *
 * `install.sh` is run with `OSTREL_INSTALL_DIR`, the folder that the engine's program goes into, `OSTREL_HOME` above it, and
 * `--offline --payload-dir DIR --skip-setup --branch REF`; for an update also with `--update-only --skip-browser`. It has
 * succeeded when it ends with 0 and the engine starts. `install.ps1` gets the same as `-Offline -PayloadDir …`. If the new
 * engine doesn't start, the one before comes back only where the installer has left it beside the new one, as
 * `ostrel-agent.old`.
 *
 * What an installer prints is kept as its log. By some lines the window also tells its steps, or why it failed:
 *
 *     == 1/7 …  to  == 7/7 …          begins to: 1 look at the computer, 2 at the payload, 3 copy and check the engine,
 *                                     4 prepare Python, 5 try the engine, 6 put it in place, 7 clean up
 *     QUORVEL_INSTALL_BLOCKED kind=missing component=python
 *     QUORVEL_INSTALL_BLOCKED kind=busy component=installer
 *     QUORVEL_INSTALL_BLOCKED kind=damaged component=payload
 *
 * The two runners ask the engine's own modules, and print JSON, one object a line. Those in `resources`, which are shipped
 * where the release has none, know the stand-in's modules alone. The engine's Python runs them, in its program folder;
 * HOME is the profile's.
 *
 *     pairing_runner.py               with `--profile NAME` at the end, unless it's the default profile
 *       list                          { "ok": true, "pending": [CONTACT and "code": "any mark", "age_minutes": 3] }
 *       list-approved                 { "ok": true, "approved": [CONTACT] }
 *       approve PLATFORM CODE         { "ok": true, "approved": CONTACT }
 *       revoke PLATFORM USER_ID       { "ok": true, "revoked": true }
 *                                     CONTACT is { "platform": "weixin", "user_id": "…", "user_name": "…" }; a failure is
 *                                     { "ok": false, "error": "…" }, best "locked-out" or "invalid-or-expired-code"
 *     weixin_qr_runner.py HOME        { "status": "qr", "qrcode_img_content": "what the code says", "expires_in": 60 }
 *                                     { "status": "scaned" }
 *                                     { "status": "result", "credentials": { "account_id": "…", "token": "…", "base_url": "…" } }
 *                                     or { "status": "failed", "reason": "…" }
 */
import { createHash } from 'node:crypto';
import { cpSync, existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { SERVER_SOURCE } from '../src/main/engine-patch/index.ts';
import { fieldsOf, jsonOf, listOf, textOf } from '../src/shared/record.ts';
import { printHelp } from './help.ts';

export const INSTALLERS = ['install.sh', 'install.ps1'] as const;
export type Installer = (typeof INSTALLERS)[number];
const PAYLOADS = ['offline-payload.tar', 'offline-payload'];
const FACTS = [
  'engine-startup-files.json',
  'check-core-deps.py',
  'core-dependency-gate.json',
  'models-dev-snapshot.json',
  'pairing',
  'weixin-qr',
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

/** What is wrong with the list of start-up files, as the ends of sentences about it. */
function startUpFaults(folder: string): string[] {
  const { label, files } = jsonIn(folder, 'engine-startup-files.json');
  if (!textOf(label) || listOf(files).length === 0) return ['lacks "label" or "files"'];
  const manifest = 'offline-payload/payload-manifest.json';
  const installed = listOf(jsonIn(folder, manifest).files).map(fieldsOf);
  const digests = existsSync(join(folder, manifest))
    ? new Map(installed.map(({ path, sha256 }) => [path, sha256]))
    : undefined;
  return listOf(files).flatMap((file, index) => {
    const { path, size, sha256 } = fieldsOf(file);
    if (!textOf(path) || !Number.isSafeInteger(size) || !/^[0-9a-f]{64}$/.test(textOf(sha256)))
      return [`needs "path", "size" and "sha256" (64 small hex digits) for ${textOf(path) || `its file ${index + 1}`}`];
    if (path === SERVER_SOURCE) return [`names ${path}, which Quorvel itself changes after the installation`];
    if (digests && !digests.has(path)) return [`names ${path}, which its payload-manifest.json doesn't`];
    return (digests?.get(path) ?? sha256) !== sha256 ? [`describes another ${path} than its payload`] : [];
  });
}

/** Why the release can't be shipped. */
export function releaseFaults(
  { folder, ref, payload }: EngineRelease,
  needs: { installer: Installer; payload: boolean },
): string[] {
  const own = textOf(jsonIn(folder, 'engine-release.json').ref);
  const gate = jsonIn(folder, 'core-dependency-gate.json');
  const checker = join(folder, 'check-core-deps.py');
  const faults = {
    [`it has no ${needs.installer}`]: !existsSync(join(folder, needs.installer)),
    'it has neither offline-payload/payload-manifest.json nor offline-payload.tar':
      needs.payload &&
      (!payload || (payload === 'offline-payload' && !existsSync(join(folder, payload, 'payload-manifest.json')))),
    'nothing names it: neither "ref" in its engine-release.json nor engineRef in the settings': !ref,
    [`"${ref}" can't be part of an address`]: ref !== '' && !/^\w[\w.+-]*$/.test(ref),
    [`it calls itself ${own}, and the settings (engineRef) ${ref}`]: own !== '' && own !== ref,
    "its core-dependency-gate.json doesn't vouch for its check-core-deps.py":
      existsSync(checker) && (gate.schemaVersion !== 1 || digestOf(readFileSync(checker)) !== gate.sha256),
  };
  return [
    ...Object.entries(faults).flatMap(([fault, present]) => (present ? [fault] : [])),
    ...startUpFaults(folder).map(
      (fault) => `its engine-startup-files.json ${fault}, so no chat would count as the user's`,
    ),
  ];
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

/** Puts into an application's resources, over ours, what it needs of the release. The online one gets its installer elsewhere. */
export function layOutRelease({ folder, payload }: EngineRelease, resources: string, withEngine: boolean): void {
  // The payload last: its manifest says that the rest is there.
  for (const name of [...FACTS, ...(withEngine ? [...INSTALLERS, payload ?? ''] : [])])
    if (name && existsSync(join(folder, name)))
      cpSync(join(folder, name), join(resources, name), { recursive: true, filter: differs });
}

if (import.meta.main) printHelp(import.meta.filename);
