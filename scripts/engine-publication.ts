/**
 * What a mirror gives away of an engine's release. The application fetches one installer, whose digest it knows. Where
 * the release brings its payload, that installer fetches it from the mirrors too, and installs it as an offline edition
 * would; else the release's own installer is published as it came, and has to find its files by itself.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  createReadStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { digestOf, type EngineRelease, INSTALLERS, type Installer } from './engine-release.ts';

/** The same payload makes the same archive, so that installers given away earlier stay right. */
const REPEATABLE = ['--sort=name', '--mtime=@0', '--owner=0', '--group=0', '--numeric-owner', '--mode=u=rwX,go=rX'];
/** In the plain format Windows reads a Chinese name by its own code page. Others keep that format, and so their digest. */
const WITH_ANY_NAME = ['--format=pax', '--pax-option=delete=atime,delete=ctime'];

interface PublishedPayload {
  addresses: string[];
  sha256: string;
  /** The installer takes a folder with the archive in it; else the folder that it holds. */
  packed: boolean;
}

/**
 * Writes below each of `folders` what that mirror has of the release, and answers the digests of the installers there.
 * An installer that was given away stays as it is: the packages that are out take no other under its release's name.
 */
export async function publishRelease(
  release: EngineRelease,
  mirrors: string[],
  folders: string[],
  installers: readonly Installer[] = INSTALLERS,
): Promise<Record<string, string>> {
  const place = `releases/${release.ref}`;
  const bases = mirrors.map((mirror) => `${mirror.replace(/\/+$/, '')}/${place}`);
  const work = mkdtempSync(join(tmpdir(), 'quorvel-payload-'));
  try {
    const payload = release.payload ? await packPayload(release, bases, work) : undefined;
    const scripts = installers
      .filter((name) => existsSync(join(release.folder, name)))
      .map((name): [string, Buffer] => {
        const own = readFileSync(join(release.folder, name));
        return [name, payload ? Buffer.from(fetchingInstaller[name](own, payload)) : own];
      });
    const places = folders.map((folder) => join(folder, place));
    refuseOthers(release.ref, places, scripts);
    for (const folder of places) {
      mkdirSync(folder, { recursive: true });
      if (payload) copyFileSync(payload.archive, join(folder, payload.name));
      for (const [name, script] of scripts) writeFileSync(join(folder, name), script);
    }
    return Object.fromEntries(scripts.map(([name, script]) => [name, digestOf(script)]));
  } finally {
    rmSync(work, { recursive: true });
  }
}

function refuseOthers(ref: string, places: string[], scripts: [string, Buffer][]): void {
  const holdsAnother = (place: string) =>
    scripts.some(([name, script]) => existsSync(join(place, name)) && !readFileSync(join(place, name)).equals(script));
  const taken = places.filter(holdsAnother);
  if (taken.length === 0) return;
  const reason = `There is another engine called ${ref} already, or the same for other mirrors`;
  const advice = 'Take a new name, or delete these folders if nobody has a package with it yet';
  throw new Error(`${reason}. ${advice}:\n${taken.map((place) => `  - ${place}`).join('\n')}`);
}

async function packPayload({ folder, payload = '' }: EngineRelease, bases: string[], work: string) {
  const packed = payload.endsWith('.tar');
  const archive = packed ? join(folder, payload) : join(work, 'payload');
  if (!packed) {
    const source = join(folder, payload);
    const names = readdirSync(source, { recursive: true, encoding: 'utf8' });
    const format = names.some((name) => /[^ -~]/.test(name)) ? WITH_ANY_NAME : [];
    execFileSync('tar', [...REPEATABLE, ...format, '-I', 'gzip -n', '-cf', archive, '-C', source, '.']);
  }
  const hash = createHash('sha256');
  await pipeline(createReadStream(archive), hash);
  const sha256 = hash.digest('hex');
  // Named by its content: the packages of two systems may bring different ones under one ref.
  const name = `payload-${sha256.slice(0, 12)}${packed ? '.tar' : '.tar.gz'}`;
  return { archive, name, addresses: bases.map((base) => `${base}/${name}`), sha256, packed };
}

const base64Lines = (content: Buffer) => (content.toString('base64').match(/.{1,76}/g) ?? []).join('\n');

/** A script block refuses the mark with which PowerShell's files say that they are UTF-8. */
const withoutMark = (script: Buffer) =>
  script.toString('latin1', 0, 3) === '\xef\xbb\xbf' ? script.subarray(3) : script;

const fetchingInstaller: Record<Installer, (own: Buffer, payload: PublishedPayload) => string> = {
  'install.sh': (own, { addresses, sha256, packed }) => `#!/usr/bin/env bash
# Fetches the engine from a mirror, and lets the engine's own installer do the rest.
# Not in /tmp, which may lie in the memory.
work=$(TMPDIR="\${TMPDIR:-/var/tmp}" mktemp -d) || exit 1
trap 'rm -rf "$work"' EXIT
mkdir "$work/payload"
archive=$work/payload/offline-payload.tar
for address in ${addresses.map((address) => `'${address}'`).join(' ')}; do
  echo "Downloading the engine"
  curl -fsSL --connect-timeout 20 --speed-limit 1000 --speed-time 60 -o "$archive" "$address" || continue
  digest=$({ sha256sum 2>/dev/null || shasum -a 256; } < "$archive")
  [ "\${digest%% *}" = ${sha256} ] && found=1 && break
  echo "Error: A mirror gave another engine than this installer expects (wrong SHA-256)." >&2
done
[ -n "$found" ] || exit 86
${packed ? '' : 'tar -xzf "$archive" -C "$work/payload" && rm "$archive" || exit\n'}base64 -d > "$work/install.sh" <<'INSTALLER' || exit
${base64Lines(own)}
INSTALLER
bash "$work/install.sh" --offline --payload-dir "$work/payload" "$@"
`,
  'install.ps1': (
    own,
    { addresses, sha256, packed },
  ) => `# Fetches the engine from a mirror, and lets the engine's own installer do the rest.
$ErrorActionPreference = 'Stop'
$work = Join-Path ([IO.Path]::GetTempPath()) ([Guid]::NewGuid())
$payload = Join-Path $work 'payload'
$archive = Join-Path $payload 'offline-payload.tar'
$found = $false
New-Item -ItemType Directory -Path $payload | Out-Null
foreach ($address in @(${addresses.map((address) => `'${address}'`).join(', ')})) {
  Write-Output 'Downloading the engine'
  try { [Net.WebClient]::new().DownloadFile($address, $archive) } catch { continue }
  if ((Get-FileHash -Algorithm SHA256 $archive).Hash -eq '${sha256}') { $found = $true; break }
  [Console]::Error.WriteLine('Error: A mirror gave another engine than this installer expects (wrong SHA-256).')
}
if (-not $found) { exit 86 }
${packed ? '' : `& "$env:SystemRoot\\System32\\tar.exe" -xzf $archive -C $payload\nif ($LASTEXITCODE) { exit $LASTEXITCODE }\n`}$installer = [scriptblock]::Create([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String(@'
${base64Lines(withoutMark(own))}
'@)))
# The engine's own installer judges its errors itself.
$ErrorActionPreference = 'Continue'
try { & $installer -Offline -PayloadDir $payload @args; $done = $? } finally { Remove-Item -Recurse -Force $work }
if ($done) { exit 0 } else { exit 1 }
`,
};
