#!/bin/sh
# add-launchers.sh ENGINE: makes the engine's environment one for Windows, with the programs that are started there.
set -e
cd "$1/venv"
# Who moves or deletes a link from within Wine does it to what the link leads to: the system's Python.
rm -f lib64
for name in bin/python*; do cp --remove-destination "$(readlink -f "$name")" "$name"; done
mkdir -p Scripts
for name in python pythonw ostrel; do cp "/opt/wine/built/launch-$name.exe" "Scripts/$name.exe"; done
