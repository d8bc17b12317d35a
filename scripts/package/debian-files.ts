/** The texts that make a folder a Debian package. */

export const HOME = '/usr/lib/quorvel';

const DEPENDS = [
  'chromium | google-chrome-stable | microsoft-edge-stable',
  'fonts-noto-cjk', // without it the first screen is all boxes
  // For Node:
  'libc6',
  'libstdc++6',
  'libatomic1',
  // For the engine, as in scripts/setup.mjs:
  'curl',
  'procps',
  'python3',
  'python3-fastapi',
  'python3-uvicorn',
  'python3-websockets',
  'python3-yaml',
  'python3-psutil',
];

export const control = (version: string, architecture: string, kibibytes: number) => `Package: quorvel
Version: ${version}
Architecture: ${architecture}
Maintainer: The Quorvel authors
Section: utils
Priority: optional
Installed-Size: ${kibibytes}
Depends: ${DEPENDS.join(', ')}
Recommends: chromium-sandbox, zenity | kdialog, fonts-noto-color-emoji
Description: Desktop application for the Ostrel agent engine
 Installs, starts and watches the engine, and lets you chat with it.
`;

/** dpkg names the version that was there before, if there was one: only a first installation gets a receipt. */
export const POSTINST = `#!/bin/sh
set -e
receipt=/var/lib/quorvel/first-install.json
if [ "$1" = configure ] && [ -z "$2" ] && [ ! -e "$receipt" ]; then
  umask 022
  mkdir -p /var/lib/quorvel
  event=$(od -An -N16 -tx1 /dev/urandom | tr -d ' \\n')
  printf '{"v":1,"event":"%s","completed":true,"bindingVersion":1,"newInstallation":true}\\n' "$event" >"$receipt.new"
  mv "$receipt.new" "$receipt"
fi
`;

/** The command lines of the gateways that run from any user's engine. They go on without Quorvel. */
const GATEWAYS = String.raw`^/.*/\.quorvel/ostrel-agent/venv/bin/python.* (.*/ostrel|-m ostrel_cli\.main) (--profile [^ ]+ )?gateway$`;

export const PRERM = `#!/bin/sh
set -e
if [ "$1" = remove ]; then
  gateways='${GATEWAYS}'
  tries=50
  pkill -f "$gateways" || true
  while pgrep -f "$gateways" >/dev/null && [ "$tries" -gt 0 ]; do
    tries=$((tries - 1))
    sleep 0.1
  done
  pkill -KILL -f "$gateways" || true
fi
`;

export const POSTRM = `#!/bin/sh
set -e
if [ "$1" = purge ]; then rm -rf /var/lib/quorvel; fi
`;

export const LAUNCHER = `#!/bin/sh
exec ${HOME}/quorvel --use-system-ca --enable-source-maps ${HOME}/dist/main/main.js "$@"
`;

export const MENU_ENTRY = `[Desktop Entry]
Type=Application
Name=Quorvel
Comment=Work with your AI agents
Comment[zh_CN]=与你的 AI 智能体一起工作
Exec=/usr/bin/quorvel
Icon=quorvel
Terminal=false
Categories=Utility;
StartupWMClass=quorvel
`;
