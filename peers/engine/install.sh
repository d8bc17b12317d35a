#!/usr/bin/env bash
# Installs the engine. The new one is made and tried beside the present one, and the two change places only at the end:
# whatever goes wrong before, the present engine stays as it is. The replaced one stays beside it, as `.old`: the
# application goes back to it if the new one doesn't start, and else clears it away without the user's own files.
#
#   OSTREL_INSTALL_DIR=/path/ostrel-agent install.sh --offline --payload-dir DIR [--update-only] [--branch REF] ...
set -euo pipefail

target=${OSTREL_INSTALL_DIR:-${OSTREL_HOME:-$HOME/.ostrel}/ostrel-agent}
payload= ref= offline=
while (($#)); do
  case $1 in
    --payload-dir) payload=$2; shift ;;
    --branch) ref=$2; shift ;; # only noted: the payload holds one version
    --offline) offline=1 ;;
    --update-only | --skip-setup | --skip-browser) ;;
    *) echo "Unknown option: $1" >&2; exit 2 ;;
  esac
  shift
done
fail() { echo "Error: $1" >&2; exit 1; }
blocked() { echo "QUORVEL_INSTALL_BLOCKED kind=$1 component=$2" >&2; fail "$3"; } # the application knows these by name

trap 'rm -rf "${unpacked-}"' EXIT # an installer from a mirror brings the payload inside itself

echo "== 1/7 Checking this computer"
if [[ -L $target ]]; then # the link of another data root stays a link
  target=$(readlink -f "$target") || fail "The link '$target' leads nowhere."
fi
fresh=$target.new aside=$target.old folder=$(dirname "$target")
mkdir -p "$folder"
# -P: the folder that this runs in may hold modules of any name.
for python in /usr/bin/python3 python3 ''; do
  [[ -n $python ]] || blocked missing python "Python 3.11 or newer is needed, with the packages fastapi, psutil, pyyaml, uvicorn and websockets."
  "$python" -P - 2>/dev/null <<'PYTHON' && break
import importlib.util, sys
wanted = ("fastapi", "psutil", "yaml", "uvicorn", "websockets")
sys.exit(sys.version_info < (3, 11) or not all(map(importlib.util.find_spec, wanted)))
PYTHON
done
# An installer whose application has ended may still be at work here. The lock holds as long as this shell lives.
exec 9< "$folder"
"$python" -P - <<'PYTHON' || blocked busy installer "Another installation is still running."
import fcntl, os, signal
signal.signal(signal.SIGALRM, lambda *_: os._exit(1))
signal.alarm(60)
try:
    fcntl.flock(9, fcntl.LOCK_EX | fcntl.LOCK_NB)
except BlockingIOError:
    print("Waiting for another installation to end, for a minute at most.", flush=True)
    fcntl.flock(9, fcntl.LOCK_EX)
except OSError:
    pass  # not every file system knows locks
PYTHON
retire() { mv "$1" "$target.retired-$$-$RANDOM"; } # for the application to clear away
clean_up() {
  if [[ ! -e $target && -e $aside ]]; then # a run ended between the two renames below
    mv "$aside" "$target" || return
  fi
  rm -rf "$fresh" 2>/dev/null || { echo "Warning: Some files of an earlier attempt can't be deleted." >&2; retire "$fresh"; }
}
clean_up
trap 'clean_up; rm -rf "${unpacked-}"' EXIT

echo "== 2/7 Looking at the payload"
[[ -f $payload/payload-manifest.json ]] || blocked damaged payload "There is no payload in '$payload'."

echo "== 3/7 Copying and checking the engine"
"$python" -P - "$payload" "$fresh" <<'PYTHON'
import hashlib, json, pathlib, shutil, sys
payload, fresh = map(pathlib.Path, sys.argv[1:])
def damaged(name):
    sys.exit(f"QUORVEL_INSTALL_BLOCKED kind=damaged component=payload\nError: {name} is damaged.")
try:
    for file in json.loads((payload / "payload-manifest.json").read_text("utf-8"))["files"]:
        copy = fresh / file["path"]
        copy.parent.mkdir(parents=True, exist_ok=True)
        shutil.copyfile(payload / "files" / file["path"], copy)
        if hashlib.sha256(copy.read_bytes()).hexdigest() != file["sha256"]:
            damaged(file["path"])
    shutil.copyfile(payload / "payload-manifest.json", fresh / ".installed-files.json")
except (FileNotFoundError, ValueError, LookupError):
    damaged("The payload")
except OSError as error:
    sys.exit(f"Error: {error}")
PYTHON
chmod +x "$fresh/ostrel"

echo "== 4/7 Preparing Python"
"$python" -P -m venv --without-pip --system-site-packages "$fresh/venv"
rm "$fresh"/venv/bin/[Aa]ctivate* # they name the folder that is about to be renamed
for packages in "$fresh"/venv/lib/python3.*/site-packages; do
  echo ../../../.. > "$packages/ostrel.pth" # the environment's Python finds the engine's modules from any folder
  # An environment begun from another one lacks that one's packages. At an update, that is the present engine's own.
  "$python" -P - >> "$packages/ostrel.pth" <<'PYTHON'
import importlib.util, os, sys
if sys.prefix != sys.base_prefix:
    wanted = map(importlib.util.find_spec, ("fastapi", "psutil", "yaml", "uvicorn", "websockets"))
    print(*{os.path.dirname(os.path.dirname(it.origin)) for it in wanted}, sep="\n")
PYTHON
done
cat > "$fresh/venv/bin/ostrel" <<'COMMAND'
#!/bin/sh
here=$(dirname "$(readlink -f "$0")")
exec "$here/python" "$here/../../ostrel" "$@"
COMMAND
chmod +x "$fresh/venv/bin/ostrel"

if [[ -n $offline ]]; then # nothing can be fetched later
  machine=$(uname -sm | tr 'A-Z ' 'a-z-' | sed 's/x86_64/x64/; s/aarch64/arm64/')
  "$fresh/venv/bin/python" -I -B "$fresh/scripts/prepare-online-sensevoice.py" --home "$folder" --platform "$machine" ||
    echo "Warning: Speech can't be recognised on this computer." >&2
fi

echo "== 5/7 Trying the engine"
"$fresh/venv/bin/ostrel" --version
echo "$ref" > "$fresh/.installed-ref"
# After a loss of power the new name must not stand for files that never reached the disk.
"$python" -P - "$fresh" <<'PYTHON'
import os, sys
for folder, _, names in os.walk(sys.argv[1]):
    for path in (*(os.path.join(folder, name) for name in names), folder):
        if not os.path.islink(path):
            handle = os.open(path, os.O_RDONLY)
            os.fsync(handle)
            os.close(handle)
PYTHON

echo "== 6/7 Putting it in place"
if [[ -e $aside ]]; then # of two engines, the one that was last seen to start stays as the way back
  if [[ -s $target/.quorvel-ref ]]; then retire "$aside"; else retire "$target"; fi
fi
[[ ! -e $target ]] || mv "$target" "$aside"
mv "$fresh" "$target"

echo "== 7/7 Cleaning up"
echo "The engine is in place."
