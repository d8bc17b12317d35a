/**
 * Makes the Debian package for this machine's architecture, in `dist/packages`.
 *
 *     npm run package                                                the offline edition
 *     npm run package -- --online [--key KEY.pem] [--notes TEXT]     with a key: also `updates/`, for the mirrors
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, globSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { parseArgs } from 'node:util';
import { debianArchitecture, isSignedRelease, STABLE_ARM64_PACKAGE, signRelease } from '../src/main/updater/feed.ts';
import { BUILD_SETTINGS, type BuildSettings } from '../src/shared/build-settings.ts';
import { buildApplication, type Distribution, dist, root } from './build.ts';
import { control, HOME, LAUNCHER, MENU_ENTRY, POSTINST, POSTRM } from './package/debian-files.ts';

/** What the bundle loads from outside itself. */
const UNBUNDLED = ['node_modules/ws', 'node_modules/@napi-rs/keyring*'];

/** The settings without which the online edition can't work. */
function missingSettings(settings: BuildSettings): string[] {
  const given = {
    mirrors: settings.mirrors.length === 2,
    serviceHost: URL.parse(settings.serviceHost)?.hostname.endsWith('.example') === false,
    installerSha256: /^[0-9a-f]{64}$/.test(settings.installerSha256['install.sh']),
    updateKey: settings.updateKey,
    officeRepository: settings.officeRepository,
  };
  return Object.entries(given).flatMap(([name, value]) => (value ? [] : [name]));
}

/** Packs the built `application` (manifest and resources) and its `code` into `folder`, and answers the package's path. */
export function makePackage(application: string, folder: string, code = dist): string {
  const manifest = JSON.parse(readFileSync(join(application, 'package.json'), 'utf8'));
  const tree = mkdtempSync(join(tmpdir(), 'quorvel-package-'));
  const copy = (from: string, to: string) => cpSync(from, join(tree, to), { recursive: true, dereference: true });
  function write(path: string, text: string, mode = 0o644): void {
    mkdirSync(dirname(join(tree, path)), { recursive: true });
    writeFileSync(join(tree, path), text, { mode });
  }
  try {
    copy(realpathSync(process.execPath), `${HOME}/quorvel`);
    for (const name of ['main', 'interface', 'preload.js']) copy(join(code, name), `${HOME}/dist/${name}`);
    for (const name of globSync(UNBUNDLED, { cwd: root })) copy(join(root, name), `${HOME}/${name}`);
    copy(join(application, 'resources'), `${HOME}/resources`);
    copy(join(root, 'src/renderer/shell/logo.svg'), '/usr/share/icons/hicolor/scalable/apps/quorvel.svg');
    write(`${HOME}/resources/package-type`, 'deb\n');
    write(`${HOME}/package.json`, JSON.stringify({ ...manifest, type: 'module', quorvelPackaged: true }, null, 2));
    write('/usr/bin/quorvel', LAUNCHER, 0o755);
    write('/usr/share/applications/quorvel.desktop', MENU_ENTRY);
    const kibibytes = Number.parseInt(execFileSync('du', ['-sk', tree], { encoding: 'utf8' }), 10);
    write('DEBIAN/control', control(manifest.version, debianArchitecture(), kibibytes));
    write('DEBIAN/postinst', POSTINST, 0o755);
    write('DEBIAN/postrm', POSTRM, 0o755);
    execFileSync('chmod', ['-R', 'u=rwX,go=rX', tree]); // whatever the builder's umask is

    const edition = manifest.quorvelDistribution.distribution;
    const file = join(folder, `quorvel-${edition}_${manifest.version}_${debianArchitecture()}.deb`);
    mkdirSync(folder, { recursive: true });
    execFileSync('dpkg-deb', ['--root-owner-group', '-Zzstd', '-z9', '--build', tree, file]);
    return file;
  } finally {
    rmSync(tree, { recursive: true, force: true });
  }
}

/** Writes the signed feed beside the package. Refuses a key that the installed applications wouldn't believe. */
export function writeUpdateFeed(file: string, notes: string, privateKey: string, publicKey: string): void {
  const content = readFileSync(file);
  const version = execFileSync('dpkg-deb', ['--field', file, 'Version'], { encoding: 'utf8' }).trim();
  const sha256 = createHash('sha256').update(content).digest('hex');
  const architecture = debianArchitecture();
  const feed = signRelease(
    { version, notes, file: basename(file), size: content.length, sha256 },
    architecture,
    privateKey,
  );
  if (!isSignedRelease(feed, architecture, publicKey)) throw new Error("This key doesn't belong to `updateKey`.");
  writeFileSync(join(dirname(file), `${architecture}.json`), `${JSON.stringify(feed, null, 2)}\n`);
  if (architecture === 'arm64') cpSync(file, join(dirname(file), STABLE_ARM64_PACKAGE));
}

function refuse(reason: string): never {
  console.error(reason);
  process.exit(1);
}

if (import.meta.main) {
  const { online, key, notes } = parseArgs({
    options: { online: { type: 'boolean' }, key: { type: 'string' }, notes: { type: 'string', default: '' } },
  }).values;
  const distribution: Distribution = online ? 'online' : 'offline';
  const missing = online ? missingSettings(BUILD_SETTINGS) : [];
  if (missing.length > 0)
    refuse(`The online edition needs these in src/shared/build-settings.ts: ${missing.join(', ')}.`);
  if (key && !online) refuse('Only the online edition is updated: --key goes with --online.');
  const file = makePackage(await buildApplication(distribution), join(dist, key ? 'packages/updates' : 'packages'));
  if (key) writeUpdateFeed(file, notes, readFileSync(key, 'utf8'), BUILD_SETTINGS.updateKey);
  console.log(file);
}
