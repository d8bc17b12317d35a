import { type EngineRelease, installerAddresses, MOST_INSTALLER_BYTES } from '../release.ts';
import { quote } from './shell-command.ts';
import { quoteForPowerShell } from './windows-command.ts';

/**
 * One line that installs the engine from the user's own terminal; nothing where the build knows no mirrors. The
 * installer runs only if the file is whole and looks as this build says.
 */
export function manualInstallCommand(release: EngineRelease, platform: NodeJS.Platform): string | null {
  if (release.mirrors.length === 0) return null;
  return platform === 'win32'
    ? forPowerShell(release, installerAddresses(release, 'windows'))
    : forShell(release, installerAddresses(release, 'unix'));
}

function forShell({ ref, installerSha256 }: EngineRelease, addresses: string[]): string {
  return [
    `(f=$(mktemp) && trap 'rm -f "$f"' EXIT`,
    `for a in ${addresses.map(quote).join(' ')}`,
    `do curl -fsSL --max-filesize ${MOST_INSTALLER_BYTES} -o "$f" "$a" && echo "${installerSha256}  $f" | (sha256sum -c || shasum -a 256 -c) >/dev/null 2>&1 || continue`,
    `bash "$f" --skip-setup --branch ${quote(ref)}`,
    'exit',
    'done',
    `echo 'Failed to download install.sh from any CDN mirror' >&2`,
    'exit 1)',
  ].join('; ');
}

/** Without a dollar sign, which PowerShell and cmd would read differently when the line is pasted. */
function forPowerShell({ ref, installerSha256 }: EngineRelease, addresses: string[]): string {
  const file = 'qvoinstall.ps1';
  const hash = `(Get-FileHash ${file} -ea 0).Hash`;
  const script = [
    'cd ([IO.Path]::GetTempPath())',
    `del ${file} -ea 0`,
    ...addresses.map(
      (address) =>
        `if (${hash} -ne '${installerSha256}') { try { irm ${quoteForPowerShell(address)} -UseBasicParsing -OutFile ${file} } catch {} }`,
    ),
    `if (${hash} -ne '${installerSha256}') { throw 'Failed to download install.ps1 from any CDN mirror' }`,
    `& ./${file} -SkipSetup -Branch ${quoteForPowerShell(ref)}`,
  ].join('; ');
  return `powershell -NoProfile -ExecutionPolicy Bypass -c "${script}"`;
}
