"""The commands `backup` and `import`: what a profile holds as one archive, and back."""
import gzip
import os
import shutil
import sqlite3
import tarfile
import tempfile
import time
import zlib
from contextlib import closing
from pathlib import Path, PurePosixPath

from .config import profile

STORE = "state.db"
MARK = "ostrel-backup-1"
# Not the program, logs, records of processes or other profiles, which all may lie in the same folder.
CONTENT = ("config.yaml", ".env", "auth.json", "models.json", "SOUL.md", "memories", "skills", "skill-bundles", "plugins",
           ".quorvel-bundles", "cron", "images", "attachments", "desktop")
KEPT_IMPORTS = 2


def back_up(archive: Path) -> None:
    home = profile().home
    archive.parent.mkdir(parents=True, exist_ok=True, mode=0o700)
    with tempfile.TemporaryDirectory(dir=archive.parent, prefix=".backup-") as work:
        staged = Path(work, "archive")
        staged.touch(0o600)  # it holds keys
        with tarfile.open(staged, "w:gz", compresslevel=3, dereference=True) as tar:
            tar.addfile(tarfile.TarInfo(MARK))
            for name in CONTENT:
                _add(tar, home / name, name)
            if (home / STORE).exists():
                _copy_store(home / STORE, Path(work, STORE))
                tar.add(Path(work, STORE), STORE)
        with staged.open("rb+") as written:
            os.fsync(written.fileno())
        staged.replace(archive)
    print(f"Backup created: {archive}")


def _add(tar: tarfile.TarFile, path: Path, name: str) -> None:
    """A link goes in as what it leads to; one that leads nowhere or in a circle is left out."""
    if path.is_file():
        tar.add(path, name)
    elif path.is_dir() and not any(path.resolve() == above.resolve() for above in path.parents):
        tar.add(path, name, recursive=False)
        for inner in sorted(path.iterdir()):
            _add(tar, inner, f"{name}/{inner.name}")


def restore(archive: Path, only_check: bool) -> None:
    """Nothing changes before the whole archive was read. What it replaces stays in `backups/before-import-*`."""
    home = profile().home
    backups = home / "backups"
    backups.mkdir(parents=True, exist_ok=True, mode=0o700)
    with tempfile.TemporaryDirectory(dir=backups, prefix=".import-") as work:
        _unpack(archive, Path(work))
        if only_check:
            return
        before = Path(tempfile.mkdtemp(dir=backups, prefix=time.strftime("before-import-%Y%m%d-%H%M%S-")))
        _exchange(home, Path(work), before)
    for old in sorted(backups.glob("before-import-*"))[:-KEPT_IMPORTS]:
        shutil.rmtree(old, ignore_errors=True)
    print(f"Import complete. What was here before is in {before}")


def _unpack(archive: Path, folder: Path) -> None:
    try:
        with gzip.open(archive) as stream, tarfile.open(fileobj=stream, mode="r|") as tar:
            for member in tar:
                parts = PurePosixPath(member.name).parts
                known = parts and parts[0] in (MARK, STORE, *CONTENT) and ".." not in parts and "\\" not in member.name
                if not known or not (member.isfile() or member.isdir()):
                    raise ValueError(f"This is no backup: it holds {member.name!r}")
                member.mode = member.mode & 0o755 | (0o700 if member.isdir() else 0o600)
                member.uid, member.gid, member.uname, member.gname = os.getuid(), os.getgid(), "", ""
                tar.extract(member, folder)
            while stream.read(1 << 20):  # its checksum stands at the very end
                pass
        if not (folder / MARK).exists():
            raise ValueError("This is no backup")
        if (folder / STORE).exists() and not _is_sound(folder / STORE):
            raise ValueError("The conversations in the archive are damaged")
    except (tarfile.TarError, gzip.BadGzipFile, zlib.error, EOFError) as error:
        raise ValueError(f"The archive is damaged or incomplete: {error}") from None


def _exchange(home: Path, fresh: Path, before: Path) -> None:
    moves = []

    def move(source: Path, target: Path) -> None:
        if os.path.lexists(source):
            source.rename(target)
            moves.append((source, target))

    try:
        for name in CONTENT:
            if (fresh / name).exists():
                move(home / name, before / name)
                move(fresh / name, home / name)
        if not (fresh / STORE).exists():
            return
        if (home / STORE).exists() and _is_sound(home / STORE):
            # Through SQLite, in one transaction: whoever has the store open sees all of the old or all of the new.
            _copy_store(home / STORE, before / STORE)
            _copy_store(fresh / STORE, home / STORE)
        else:
            for name in (STORE, f"{STORE}-wal", f"{STORE}-shm"):
                move(home / name, before / name)
            move(fresh / STORE, home / STORE)
    except BaseException:
        for source, target in reversed(moves):
            target.rename(source)
        shutil.rmtree(before, ignore_errors=True)
        raise


def _is_sound(store: Path) -> bool:
    try:
        with closing(sqlite3.connect(store, timeout=30)) as db:
            return db.execute("PRAGMA quick_check(1)").fetchone() == ("ok",)
    except sqlite3.DatabaseError:
        return False


def _copy_store(source: Path, target: Path) -> None:
    try:
        with closing(sqlite3.connect(source, timeout=30)) as old, closing(sqlite3.connect(target, timeout=30)) as new:
            old.backup(new)
    except sqlite3.Error as error:
        raise RuntimeError(f"The conversations can't be copied: {error}") from None
