/** Packs a built application into an installer for 64-bit Windows, with Debian's `nsis`. */
import { execFileSync } from 'node:child_process';
import {
  copyFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative, resolve } from 'node:path';
import { layOutApplication } from '../package/application-tree.ts';
import { licensesOf } from '../package/licenses.ts';
import { nativePackages, nodeForWindows } from './from-npm.ts';
import { withoutConsole } from './program.ts';

const SCRIPT = join(import.meta.dirname, 'installer.nsi');
const ICON = join(import.meta.dirname, 'quorvel.ico');
const PROGRAM = 'quorvel.exe';
/** The installer unpacks these programs of nsis, and runs them. */
const PLUG_INS = '/usr/share/nsis/Plugins/amd64-unicode';
/** Windows takes 259 characters, and the folder in which the installer unpacks can have some 75. */
const LONGEST_PATH = 180;

interface InstallerOptions {
  code?: string;
  /** The maker's command that signs a program or library, which is put behind it. */
  sign?: string;
  /** Packed in a tenth of the time, into twice the size. */
  quick?: boolean;
}

/** `application` holds manifest and resources, `code` the bundles. Answers the installer's path in `folder`. */
export function makeInstaller(
  application: string,
  folder: string,
  { code = dirname(application), sign, quick }: InstallerOptions = {},
): string {
  const work = mkdtempSync(join(tmpdir(), 'quorvel-installer-'));
  const tree = join(work, 'tree');
  try {
    const native = nativePackages();
    const manifest = layOutApplication(tree, { application, code, type: 'nsis', native });
    writeFileSync(join(tree, PROGRAM), withoutConsole(readFileSync(nodeForWindows())));
    const licenses = licensesOf(
      code,
      native.map(([, from]) => from),
    );
    writeFileSync(join(tree, 'licenses.txt'), licenses.replaceAll(/\r?\n/g, '\r\n'));
    copyFileSync(ICON, join(tree, 'quorvel.ico'));
    const plugIns = join(work, 'plug-ins');
    if (sign) {
      cpSync(PLUG_INS, plugIns, { recursive: true });
      for (const file of [...signedIn(tree), ...signedIn(plugIns)]) signProgram(sign, file);
    }
    const lists = join(work, 'lists.nsh');
    writeFileSync(lists, listsOf(pathsIn(tree)));
    mkdirSync(folder, { recursive: true });
    const { version, quorvelDistribution } = manifest;
    const file = resolve(folder, `quorvel-${quorvelDistribution.distribution}_${version}_x64-setup.exe`);
    const values = {
      VERSION: version,
      TREE: tree,
      OUT: file,
      ICON,
      LISTS: lists,
      KIBIBYTES: Number.parseInt(execFileSync('du', ['-sk', tree], { encoding: 'utf8' }), 10),
      ...(sign && { SIGN: `${sign} "%1"`, PLUG_INS: plugIns }),
    };
    const words = Object.entries(values).map(([name, value]) => `-D${name}=${value}`);
    pack([`-XSetCompressor /SOLID ${quick ? 'zlib' : 'lzma'}`, ...words, SCRIPT]);
    if (sign) signProgram(sign, file);
    return file;
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}

function pack(words: string[]): void {
  try {
    execFileSync('makensis', ['-V2', '-INPUTCHARSET', 'UTF8', ...words], { encoding: 'utf8', stdio: 'pipe' });
  } catch (error) {
    const { code, stdout, stderr } = error as NodeJS.ErrnoException & { stdout?: string; stderr?: string };
    throw new Error(
      code === 'ENOENT'
        ? 'An installer for Windows is made with nsis. On Debian: sudo apt-get install nsis'
        : `makensis failed:\n${stdout}${stderr}`,
    );
  }
}

/** Through a shell, as the maker would type it. */
function signProgram(command: string, file: string): void {
  execFileSync('sh', ['-ec', `${command} "$1"`, 'sign', file], { stdio: ['ignore', 'inherit', 'inherit'] });
}

/**
 * Windows can be set to run nothing unsigned, not even a module of a signed program. The engine's installer compares the
 * digests of what lies in its payload, so that stays as it came.
 */
const signedIn = (folder: string): string[] =>
  pathsIn(folder)
    .files.filter((path) => /\.(exe|dll|node|pyd)$/i.test(path) && !path.startsWith('resources/offline-payload'))
    .map((path) => join(folder, path));

function pathsIn(tree: string): { files: string[]; folders: string[] } {
  const entries = readdirSync(tree, { recursive: true, withFileTypes: true });
  const paths = (folders: boolean) =>
    entries
      .filter((entry) => entry.isDirectory() === folders)
      .map((entry) => relative(tree, join(entry.parentPath, entry.name)))
      .sort()
      .reverse();
  const files = paths(false);
  const tooLong = files.filter((path) => path.length > LONGEST_PATH);
  if (tooLong.length > 0)
    throw new Error(
      `Windows couldn't install these files, whose paths have more than ${LONGEST_PATH} characters:\n${tooLong.join('\n')}`,
    );
  return { files, folders: paths(true) };
}

/** Two macros for the script: they do something with each file but the program, and with each folder, the innermost first. */
function listsOf({ files, folders }: ReturnType<typeof pathsIn>): string {
  function macro(name: string, paths: string[]): string {
    const escaped = paths.map((path) => path.replaceAll('/', '\\').replaceAll('$', '$$$$'));
    const lines = escaped.map((path) => `  !insertmacro \${DO} \`${path}\``);
    return [`!define ${name} "!insertmacro ${name}"`, `!macro ${name} DO`, ...lines, '!macroend', ''].join('\n');
  }
  const others = files.filter((path) => path !== PROGRAM);
  return macro('eachFile', others) + macro('eachFolder', folders);
}
