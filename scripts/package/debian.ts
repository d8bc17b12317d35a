/** Packs a built application into a Debian package for this machine's architecture. */
import { execFileSync } from 'node:child_process';
import { cpSync, globSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { debianArchitecture } from '../../src/main/updater/feed.ts';
import { root } from '../build.ts';
import { control, HOME, LAUNCHER, MENU_ENTRY, POSTINST, POSTRM } from './debian-files.ts';

/** What the bundle loads from outside itself. */
const UNBUNDLED = ['node_modules/ws', 'node_modules/@napi-rs/keyring*'];

/** `application` holds manifest and resources, `code` the bundles. Answers the package's path in `folder`. */
export function makePackage(application: string, folder: string, code = dirname(application)): string {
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
