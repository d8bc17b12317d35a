/** Packs a built application into a Debian package for this machine's architecture. */
import { execFileSync } from 'node:child_process';
import { cpSync, globSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { debianArchitecture } from '../../src/main/updater/feed.ts';
import { root } from '../build.ts';
import { layOutApplication } from './application-tree.ts';
import { control, HOME, LAUNCHER, MENU_ENTRY, POSTINST, POSTRM, PRERM } from './debian-files.ts';
import { licensesOf } from './licenses.ts';

/** Those that npm found to fit this machine. */
const NATIVE = 'node_modules/@napi-rs/keyring-*';

/** `application` holds manifest and resources, `code` the bundles. Answers the package's path in `folder`. */
export function makePackage(application: string, folder: string, code = dirname(application)): string {
  const tree = mkdtempSync(join(tmpdir(), 'quorvel-package-'));
  function write(path: string, text: string, mode = 0o644): void {
    mkdirSync(dirname(join(tree, path)), { recursive: true });
    writeFileSync(join(tree, path), text, { mode });
  }
  // Without `recursive` this takes single files only; folders go through `layOutApplication`.
  const copy = (from: string, to: string) => cpSync(from, join(tree, to), { dereference: true });
  try {
    // The Node that runs this script becomes the shipped runtime, under the path that LAUNCHER
    // executes.
    copy(realpathSync(process.execPath), `${HOME}/quorvel`);
    // Each match is relative to `root` and serves twice: to find the source folder, and as the
    // place below HOME where module lookup finds it.
    const native = globSync(NATIVE, { cwd: root }).map((path): [string, string] => [path, join(root, path)]);
    const manifest = layOutApplication(join(tree, HOME), { application, code, type: 'deb', native });
    copy(join(root, 'src/renderer/shell/logo.svg'), '/usr/share/icons/hicolor/scalable/apps/quorvel.svg');
    write('/usr/bin/quorvel', LAUNCHER, 0o755);
    write('/usr/share/applications/quorvel.desktop', MENU_ENTRY);
    // `du` prints the size, a tab and the path, and `parseInt` stops at the tab. DEBIAN doesn't
    // exist yet, so its scripts aren't counted as installed.
    const kibibytes = Number.parseInt(execFileSync('du', ['-sk', tree], { encoding: 'utf8' }), 10);
    const licenses = licensesOf(
      code,
      native.map(([, from]) => from),
    );
    write('/usr/share/doc/quorvel/copyright', licenses);
    write('DEBIAN/control', control(manifest.version, debianArchitecture(), kibibytes));
    write('DEBIAN/postinst', POSTINST, 0o755);
    write('DEBIAN/prerm', PRERM, 0o755);
    write('DEBIAN/postrm', POSTRM, 0o755);
    // `X` adds the execute bit only to folders and to files that have one already, so the 0755
    // scripts stay runnable and texts stay plain. It also opens `tree` itself, which `mkdtempSync`
    // made for its owner alone.
    execFileSync('chmod', ['-R', 'u=rwX,go=rX', tree]); // whatever the builder's umask is

    const edition = manifest.quorvelDistribution.distribution;
    // `namedBy` in feed.ts splits this name at its underscores, so version and architecture must
    // stay last, in this order.
    const file = join(folder, `quorvel-${edition}_${manifest.version}_${debianArchitecture()}.deb`);
    mkdirSync(folder, { recursive: true });
    execFileSync('dpkg-deb', ['--root-owner-group', '-Zzstd', '-z9', '--build', tree, file]);
    return file;
  } finally {
    rmSync(tree, { recursive: true, force: true });
  }
}
