#!/usr/bin/env bash
# Installs the engine. The new one is made and tried beside the present one, and the two change places only at the end:
# whatever goes wrong before, the present engine stays as it is.
#
#   OSTREL_INSTALL_DIR=/path/ostrel-agent install.sh --offline --payload-dir DIR [--update-only] [--branch REF] ...
set -euo pipefail

target=${OSTREL_INSTALL_DIR:-${OSTREL_HOME:-$HOME/.ostrel}/ostrel-agent}
payload=
while (($#)); do
  case $1 in
    --payload-dir) payload=$2; shift ;;
    --branch) shift ;; # the payload holds one version only
    --offline | --update-only | --skip-setup | --skip-browser) ;;
    *) echo "Unknown option: $1" >&2; exit 2 ;;
  esac
  shift
done
fail() { echo "Error: $1" >&2; exit 1; }

trap 'rm -rf "${unpacked-}"' EXIT # an installer from a mirror brings the payload inside itself

echo "== 1/7 Checking this computer"
if [[ -L $target ]]; then # the link of another data root stays a link
  target=$(readlink -f "$target") || fail "The link '$target' leads nowhere."
fi
fresh=$target.new aside=$target.old folder=$(dirname "$target")
mkdir -p "$folder"
for python in /usr/bin/python3 python3 ''; do
  [[ -n $python ]] || fail "Python 3.11 with fastapi, psutil, yaml, uvicorn and websockets is needed."
  "$python" - 2>/dev/null <<'PYTHON' && break
import importlib.util, sys
wanted = ("fastapi", "psutil", "yaml", "uvicorn", "websockets")
sys.exit(sys.version_info < (3, 11) or not all(map(importlib.util.find_spec, wanted)))
PYTHON
done
# An installer whose application has ended may still be at work here. The lock holds as long as this shell lives.
exec 9< "$folder"
"$python" - <<'PYTHON' || fail "Another installation is still running."
import contextlib, fcntl, signal
signal.alarm(60)
with contextlib.suppress(OSError):  # not every file system knows locks
    fcntl.flock(9, fcntl.LOCK_EX)
PYTHON
clean_up() {
  if [[ ! -e $target && -e $aside ]]; then # a run ended between the two renames below
    mv "$aside" "$target" || return
  fi
  rm -rf "$fresh" "$aside"
}
clean_up
trap 'clean_up; rm -rf "${unpacked-}"' EXIT

echo "== 2/7 Looking at the payload"
[[ -f $payload/payload-manifest.json ]] || fail "There is no payload in '$payload'."

echo "== 3/7 Copying and checking the engine"
"$python" - "$payload" "$fresh" <<'PYTHON'
import hashlib, json, pathlib, shutil, sys
payload, fresh = map(pathlib.Path, sys.argv[1:])
try:
    for file in json.loads((payload / "payload-manifest.json").read_text("utf-8"))["files"]:
        copy = fresh / file["path"]
        copy.parent.mkdir(parents=True, exist_ok=True)
        shutil.copyfile(payload / "files" / file["path"], copy)
        if hashlib.sha256(copy.read_bytes()).hexdigest() != file["sha256"]:
            sys.exit(f"Error: {file['path']} is damaged.")
except OSError as error:
    sys.exit(f"Error: {error}")
PYTHON
chmod +x "$fresh/ostrel"

echo "== 4/7 Preparing Python"
"$python" -m venv --without-pip --system-site-packages "$fresh/venv"
rm "$fresh"/venv/bin/[Aa]ctivate* # they name the folder that is about to be renamed
for packages in "$fresh"/venv/lib/python3.*/site-packages; do
  echo ../../../.. > "$packages/ostrel.pth" # the environment's Python finds the engine's modules from any folder
done
cat > "$fresh/venv/bin/ostrel" <<'COMMAND'
#!/bin/sh
here=$(dirname "$(readlink -f "$0")")
exec "$here/python" "$here/../../ostrel" "$@"
COMMAND
chmod +x "$fresh/venv/bin/ostrel"

echo "== 5/7 Trying the engine"
"$fresh/venv/bin/ostrel" --version

echo "== 6/7 Putting it in place"
[[ ! -e $target ]] || mv "$target" "$aside"
mv "$fresh" "$target"

echo "== 7/7 Cleaning up"
rm -rf "$aside"
echo "The engine is in place."
