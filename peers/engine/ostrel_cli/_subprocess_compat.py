"""Starting processes the same way on every system."""
import subprocess
import sys
from pathlib import Path


def start_detached(words: list[str], **options) -> subprocess.Popen:
    """A process that outlives this one, and shows no console."""
    apart = {"creationflags": 0x08000200} if sys.platform == "win32" else {"start_new_session": True}
    quiet = {"stdin": subprocess.DEVNULL, "stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL}
    return subprocess.Popen(words, **quiet, **apart, **options)


def start_engine(words: list[str]) -> subprocess.Popen:
    """Another command of the engine, started the way this one was: Windows names the module, not the script."""
    module = sys.modules["__main__"].__spec__
    if module:
        return start_detached([sys.executable, "-m", module.name, *words], cwd=Path(__file__).parents[1])
    return start_detached([sys.executable, sys.argv[0], *words])
