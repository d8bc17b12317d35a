#!/bin/sh
# install-engine.sh PAYLOAD WORDS…: the engine's own installer for Linux, and what an environment has on Windows.
payload=$1
shift
bash "$(dirname "$payload")/install.sh" --offline --payload-dir "$payload" --skip-setup "$@" || exit
/opt/wine/add-launchers.sh "$OSTREL_INSTALL_DIR"
