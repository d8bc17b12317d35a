import { join } from 'node:path';
import { type EngineRelease, installerAddresses, MOST_INSTALLER_BYTES } from '../release.ts';
import { NO_SCRIPT_CODE } from './shell-command.ts';
import type { InstallSource } from './source.ts';

interface WindowsInstall {
  source: InstallSource;
  release: EngineRelease;
  updateOnly: boolean;
}

/** Runs the installer's text inside one PowerShell, so that no execution policy of script files is in the way. */
export function windowsInstallCommand({ source, release, updateOnly }: WindowsInstall) {
  const options = [
    ...(source.kind === 'offline' ? ['-Offline', '-PayloadDir', quoteForPowerShell(source.payload)] : []),
    ...['-SkipSetup', '-Branch', quoteForPowerShell(release.ref)],
    ...(updateOnly ? ['-UpdateOnly', '-SkipBrowser'] : []),
  ];
  const program = [
    "$ErrorActionPreference = 'Stop'",
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    ...windowsInstallerSourceLines(source, release),
    '$installer = [scriptblock]::Create($script)',
    // A harmless error must not end a maker's script, and the code of its last tool says nothing about the whole. Its own
    // `exit` and `throw` end the process before the last line.
    "$ErrorActionPreference = 'Continue'",
    `& $installer ${options.join(' ')}`,
    'if ($?) { exit 0 } else { exit 1 }',
  ].join('\n');
  const system = process.env.SystemRoot || process.env.WINDIR || 'C:\\Windows';
  return {
    file: join(system, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    // Given in Base64, PowerShell 5.1 would write its errors as XML. There are no double quotes in it that could be lost.
    args: ['-NoProfile', '-NonInteractive', '-Command', program],
  };
}

/** The PowerShell lines that put the installer's text into `$script`. */
function windowsInstallerSourceLines(source: InstallSource, release: EngineRelease): string[] {
  if (source.kind === 'offline') {
    return [
      'try {',
      `  $script = [IO.File]::ReadAllText(${quoteForPowerShell(source.script)})`,
      '} catch {',
      '  for ($cause = $_.Exception; $cause; $cause = $cause.InnerException) {',
      '    if ($cause -is [UnauthorizedAccessException]) {',
      "      [Console]::Error.WriteLine('QUORVEL_INSTALL_BLOCKED kind=denied component=bundled-install-script')",
      '      break',
      '    }',
      '  }',
      '  throw',
      '}',
    ];
  }
  const addresses = installerAddresses(release, 'windows').map(quoteForPowerShell);
  return [
    '$script = $null',
    `foreach ($address in @(${addresses.join(', ')})) {`,
    '  try {',
    '    $stream = [Net.WebRequest]::Create($address).GetResponse().GetResponseStream()',
    `    try { $bytes = [IO.BinaryReader]::new($stream).ReadBytes(${MOST_INSTALLER_BYTES}) } finally { $stream.Dispose() }`,
    '    $digest = [BitConverter]::ToString([Security.Cryptography.SHA256]::Create().ComputeHash($bytes))',
    `    if ($digest.Replace('-', '') -ne ${quoteForPowerShell(release.installerSha256)}) {`,
    "      [Console]::Error.WriteLine('Error: A mirror gave another installer than this build expects (wrong SHA-256).')",
    '      continue',
    '    }',
    // A text with other signs than English ones begins with a mark for PowerShell's files, which a script block refuses.
    '    $script = [Text.Encoding]::UTF8.GetString($bytes).TrimStart([char]0xFEFF)',
    '    break',
    '  } catch { continue }',
    '}',
    `if (-not $script) { [Console]::Error.WriteLine('Failed to download install.ps1 from any CDN mirror'); exit ${NO_SCRIPT_CODE} }`,
  ];
}

/** PowerShell takes the printers' quotes for ends of a text, too. */
export const quoteForPowerShell = (text: string) => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`;
