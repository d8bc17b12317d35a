"""Starting processes the same way on every system."""
import subprocess
import sys


def start_detached(words: list[str], **options) -> subprocess.Popen:
    """A process that outlives this one and has no console."""
    apart = {"creationflags": 0x08000208} if sys.platform == "win32" else {"start_new_session": True}
    quiet = {"stdin": subprocess.DEVNULL, "stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL}
    return subprocess.Popen(words, **quiet, **apart, **options)
