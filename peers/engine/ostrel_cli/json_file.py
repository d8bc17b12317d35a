"""JSON files that several processes change: one at a time, and a reader never sees half of one."""
import json
import sys
from contextlib import contextmanager
from pathlib import Path


def read(path: Path, empty: dict) -> dict:
    try:
        return {**empty, **json.loads(path.read_text("utf-8"))}
    except FileNotFoundError:
        return empty


@contextmanager
def changing(path: Path, empty: dict):
    """Gives the file's content, and stores what was made of it unless the block fails. Never wait inside."""
    path.parent.mkdir(parents=True, exist_ok=True)
    with locked(path.with_suffix(".lock")):
        content = read(path, empty)
        before = json.dumps(content)
        yield content
        if json.dumps(content) != before:
            staged = path.with_suffix(".tmp")
            staged.write_text(json.dumps(content, ensure_ascii=False, indent=2), "utf-8")
            staged.replace(path)


@contextmanager
def locked(path: Path):
    """The system lets go when the file is closed, also after a kill."""
    with open(path, "w") as lock:
        if sys.platform == "win32":
            import msvcrt

            msvcrt.locking(lock.fileno(), msvcrt.LK_LOCK, 1)
        else:
            import fcntl

            fcntl.flock(lock, fcntl.LOCK_EX)
        yield
