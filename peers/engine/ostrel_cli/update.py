"""The command `update`, for a machine without the desktop application. `OSTREL_UPDATE_SOURCE` names a folder with
`install.sh` and `offline-payload`: this engine has no other place to get a successor from."""
import os
import subprocess
from pathlib import Path

from . import VERSION
from .config import profile

PROGRAM = Path(__file__).resolve().parent.parent


def update() -> int:
    named = profile().variable("OSTREL_UPDATE_SOURCE")
    if not named:
        print(f"Ostrel {VERSION} stays as it is: no newer one is known here.")
        return 0
    source = Path(named).absolute()
    words = ["bash", source / "install.sh", "--offline", "--payload-dir", source / "offline-payload", "--update-only"]
    return subprocess.run(words, cwd=PROGRAM.parent, env={**os.environ, "OSTREL_INSTALL_DIR": str(PROGRAM)}).returncode
