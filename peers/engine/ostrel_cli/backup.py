"""The command `backup`: what a profile holds, as one archive."""
import os
import re
import shutil
import sqlite3
import tarfile
import tempfile
from contextlib import closing, contextmanager
from pathlib import Path

from .config import profile
from .json_file import locked

MARK = "ostrel-backup-1"
STORE = "state.db"
# The desktop's own, with the answers to side questions. It tells of the sessions of one store and goes where that goes.
OVERLAYS = "desktop-session-overlays.db"
# Pasted files. All profiles share this folder of the data root.
STAGING = "desktop-staging"
STAGED = re.compile(rb"desktop-staging[\\/]+([0-9a-f]{32})[\\/]+(file-\w+)")
# Not the program, logs, records of processes or other profiles, which all may lie in the same folder.
CONTENT = ("config.yaml", ".env", "auth.json", "models.json", "SOUL.md", "memories", "skills", "skill-bundles", "plugins",
           ".quorvel-bundles", "cron", "kanban.json", "pairing.json", "images", "attachments", "desktop",
           "desktop-profile.json")


def back_up(archive: Path) -> None:
    home = profile().home
    with alone_in(archive.parent), tempfile.TemporaryDirectory(dir=archive.parent, prefix=".backup-") as work:
        staged = Path(work, "archive")
        staged.touch(0o600)  # it holds keys
        with tarfile.open(staged, "w:gz", compresslevel=3, dereference=True) as tar:
            tar.addfile(tarfile.TarInfo(MARK))
            for name in CONTENT:
                _add(tar, home / name, name)
            for name, wanted in ((STORE, Path.exists), (OVERLAYS, is_sound)):  # damaged overlays must not cost the rest
                if wanted(home / name):
                    copy_store(home / name, Path(work, name))
                    tar.add(Path(work, name), name)
            for name in _pasted_files(Path(work, STORE)):
                _add(tar, profile().root / name, name)
        with staged.open("rb+") as written:
            os.fsync(written.fileno())
        staged.replace(archive)
    print(f"Backup created: {archive}")


@contextmanager
def alone_in(folder: Path):
    """One backup or import at a time. What a killed one left in the folder holds keys, and may have gigabytes."""
    folder.mkdir(parents=True, exist_ok=True, mode=0o700)
    with locked(profile().root / ".backups.lock"):
        for left in folder.glob(".*-*"):
            if re.fullmatch(r"\.(backup|check|import)-\w{8}", left.name):
                shutil.rmtree(left, ignore_errors=True)
        yield


def _add(tar: tarfile.TarFile, path: Path, name: str) -> None:
    """A link goes in as what it leads to; one that leads nowhere or in a circle is left out."""
    if path.is_file():
        tar.add(path, name)
    elif path.is_dir() and not any(path.resolve() == above.resolve() for above in path.parents):
        tar.add(path, name, recursive=False)
        for inner in sorted(path.iterdir()):
            _add(tar, inner, f"{name}/{inner.name}")


def _pasted_files(store: Path) -> list[str]:
    """The folders of those that a message names. As bytes, since text functions stop at a zero character."""
    if not store.exists() or not (profile().root / STAGING).is_dir():
        return []
    with closing(sqlite3.connect(store)) as db:
        rows = db.execute("SELECT CAST(content AS BLOB) AS said FROM messages WHERE instr(said, ?)", (STAGING.encode(),))
        return sorted({"/".join((STAGING, *map(bytes.decode, found))) for said, in rows for found in STAGED.findall(said)})


def copy_store(source: Path, target: Path) -> None:
    """Through SQLite, in one transaction: whoever has the target open sees all of the old or all of the new."""
    try:
        with closing(sqlite3.connect(source, timeout=30)) as old, closing(sqlite3.connect(target, timeout=30)) as new:
            old.backup(new)
    except sqlite3.Error as error:
        raise RuntimeError(f"The conversations can't be copied: {error}") from None


def is_sound(store: Path) -> bool:
    """Fails where it can't be told: a store that is only locked or on a full disk must not pass for a damaged one."""
    if not store.exists():
        return False
    try:
        with closing(sqlite3.connect(store, timeout=30)) as db:
            return db.execute("PRAGMA quick_check(1)").fetchone() == ("ok",)
    except sqlite3.OperationalError as error:
        if any(words in str(error) for words in ("locked", "disk is full", "disk I/O")):
            raise RuntimeError(f"The conversations can't be read: {error}") from None
        return False
    except sqlite3.DatabaseError:
        return False
