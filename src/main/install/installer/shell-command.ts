import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type EngineRelease, installerAddresses, MOST_INSTALLER_BYTES } from '../release.ts';
import type { InstallSource } from './source.ts';

/** Exit codes of the online command that are its own, not the installer's. */
export const NO_SCRIPT_CODE = 86;
export const NO_CURL_CODE = 87;

interface ShellInstall {
  source: InstallSource;
  release: EngineRelease;
  /** The root that holds the engine's program, and the program's folder. */
  home: string;
  program: string;
  updateOnly: boolean;
  /** The user's start-up file, which may set a proxy or a search path. */
  shellProfile?: string | undefined;
}

/** The one command that `bash -c` runs to install the engine. */
export function shellInstallCommand({
  source,
  release,
  home,
  program,
  updateOnly,
  shellProfile,
}: ShellInstall): string {
  const folders = `OSTREL_HOME=${quote(home)} OSTREL_INSTALL_DIR=${quote(program)}`;
  const options = `--skip-setup --branch ${quote(release.ref)}${updateOnly ? ' --update-only --skip-browser' : ''}`;
  if (source.kind === 'offline')
    return `${folders} bash ${quote(source.script)} --offline --payload-dir ${quote(source.payload)} ${options}`;

  const addresses = installerAddresses(release, 'unix').map(quote);
  return [
    ...(shellProfile ? [`source ${quote(shellProfile)} 2>/dev/null`] : []),
    `command -v curl >/dev/null || exit ${NO_CURL_CODE}`,
    `script=$(mktemp) || exit 1`,
    `trap 'rm -f "$script"' EXIT; mirror=0`,
    `for address in ${addresses.join(' ')}; do`,
    '  echo "Downloading the installer from mirror $((++mirror))"',
    // Cut here, since an answer needn't say how long it is. What was cut has another digest.
    `  curl -fsSL --connect-timeout 20 --max-time 300 "$address" | head -c ${MOST_INSTALLER_BYTES} > "$script"`,
    '  [ -s "$script" ] || continue',
    '  digest=$({ sha256sum 2>/dev/null || shasum -a 256; } < "$script")',
    `  if [ "\${digest%% *}" = ${quote(release.installerSha256)} ]; then`,
    `    ${folders} bash "$script" ${options}`,
    '    exit $?',
    '  fi',
    '  echo "Error: Mirror $mirror gave another installer than this build expects (wrong SHA-256)." >&2',
    'done',
    `exit ${NO_SCRIPT_CODE}`,
  ].join('\n');
}

export const quote = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;

/** What the user's login shell reads first, as far as bash understands it. */
export function getShellProfile(home: string): string | undefined {
  return ['.bash_profile', '.bash_login', '.profile', '.zprofile']
    .map((name) => join(home, name))
    .find((file) => existsSync(file));
}
