"""The command `import`. One rename decides it: killed before that it has changed nothing, after that it is finished."""
import gzip
import os
import re
import shutil
import tarfile
import tempfile
import time
import zlib
from pathlib import Path, PurePosixPath

from .backup import CONTENT, MARK, OVERLAYS, STAGING, STORE, alone_in, copy_store, is_sound
from .config import profile

# Holds `fresh`, with what is still to be put in place, and `before`, with what was there.
DECIDED = ".importing"
KEPT_IMPORTS = 2
SPECIAL = (MARK, STORE, OVERLAYS, STAGING)
# The program, other profiles and what runs. Whatever else lies at the top of an archive is content, of another engine perhaps.
NEVER = re.compile(r"(ostrel-agent|profiles|active_profile|backups|logs|typed-prompts|gateway(_state|[.-])|state\.db-).*",
                   re.IGNORECASE)


def restore(archive: Path, only_check: bool) -> None:
    """Nothing changes before the whole archive was read. What it replaces stays in `backups/before-import-*`."""
    home = profile().home
    backups = home / "backups"
    with alone_in(backups), tempfile.TemporaryDirectory(dir=backups, prefix=".check-" if only_check else ".import-") as work:
        fresh, before = Path(work, "plan", "fresh"), Path(work, "plan", "before")
        fresh.parent.mkdir(0o700)
        _unpack(archive, fresh)
        if only_check:
            return
        _finish(home)  # an earlier one
        before.mkdir(0o700)
        if (fresh / STORE).exists():
            (fresh / OVERLAYS).touch(0o600)  # an archive without them must not inherit those of another store
            if is_sound(home / STORE):
                copy_store(home / STORE, before / STORE)
        fresh.parent.rename(backups / DECIDED)
        print(f"Import complete. What was here before is in {_finish(home)}")


def settle(home: Path) -> None:
    """Before a store is opened: waits for an import that is at work, and finishes one that was killed."""
    with alone_in(home / "backups"):
        _finish(home)


def _unpack(archive: Path, folder: Path) -> None:
    try:
        with gzip.open(archive) as stream, tarfile.open(fileobj=stream, mode="r|") as tar:
            for member in tar:
                parts = PurePosixPath(member.name).parts
                inside = parts and parts[0] != "/" and ".." not in parts and "\\" not in member.name
                if not inside or NEVER.fullmatch(parts[0]) or not (member.isfile() or member.isdir()):
                    raise ValueError(f"This is no backup: it holds {member.name!r}")
                member.mode = member.mode & 0o755 | (0o700 if member.isdir() else 0o600)
                member.uid, member.gid, member.uname, member.gname = os.getuid(), os.getgid(), "", ""
                tar.extract(member, folder)
            while stream.read(1 << 20):  # its checksum stands at the very end
                pass
        if not (folder / MARK).exists():
            raise ValueError("This is no backup")
        if any((folder / name).exists() and not is_sound(folder / name) for name in (STORE, OVERLAYS)):
            raise ValueError("The conversations in the archive are damaged")
    except (tarfile.TarError, gzip.BadGzipFile, zlib.error, EOFError) as error:
        raise ValueError(f"The archive is damaged or incomplete: {error}") from None


def _finish(home: Path) -> Path | None:
    """Carries out the decided import, if there is one, and gives the folder with what it replaced."""
    plan = home / "backups" / DECIDED
    if not plan.exists():
        return None
    fresh, before, placed = plan / "fresh", plan / "before", plan / "placed"
    kept = plan.with_name(time.strftime("before-import-%Y%m%d-%H%M%S-") + os.urandom(4).hex())
    if before.exists():
        try:
            _exchange(home, fresh, before, placed)
        except (OSError, RuntimeError):  # a full disk, a file in use
            _undo(home, fresh, before, placed)
            _discard(plan)
            raise
        before.rename(kept)
    _discard(plan)
    for old in sorted(plan.parent.glob("before-import-*"))[:-KEPT_IMPORTS]:
        shutil.rmtree(old, ignore_errors=True)
    return kept


def _exchange(home: Path, fresh: Path, before: Path, placed: Path) -> None:
    """Each step tells by itself whether it was done. The store comes last: it alone can't be moved back."""
    placed.mkdir(exist_ok=True)

    def put_in_place(name: str, *companions: str) -> None:
        if (fresh / name).exists():
            for old in (*companions, name):
                (placed / old).touch()
                _move(home / old, before / old)
            _move(fresh / name, home / name)

    for name in sorted({*CONTENT, *(path.name for path in fresh.iterdir())}.difference(SPECIAL)):
        put_in_place(name)
    put_in_place(OVERLAYS, f"{OVERLAYS}-journal")
    for pasted in list(fresh.glob(f"{STAGING}/*/*")):  # beside those of other profiles
        target = profile().root / pasted.relative_to(fresh)
        for folder in (target.parent.parent, target.parent):
            folder.mkdir(0o700, exist_ok=True)
        if not target.exists():
            shutil.move(pasted, target)
    if (before / STORE).exists() and not (placed / STORE).exists():  # it is sound, and was copied
        copy_store(fresh / STORE, home / STORE)
    else:
        put_in_place(STORE, f"{STORE}-wal", f"{STORE}-shm")


def _undo(home: Path, fresh: Path, before: Path, placed: Path) -> None:
    """Also these steps leave a state from which `_exchange` can go on."""
    for name in [note.name for note in placed.glob("*")]:
        if not name.startswith((f"{STORE}-", f"{OVERLAYS}-")) and not (fresh / name).exists():
            _move(home / name, fresh / name)
        _move(before / name, home / name)


def _move(source: Path, target: Path) -> None:
    """What is at the target stays: in `before` that is the original, and the source was made after a kill."""
    if not os.path.lexists(source):
        return
    if os.path.lexists(target):
        target = target.with_name(f"{target.name}.{os.urandom(4).hex()}")
    source.rename(target)


def _discard(plan: Path) -> None:
    """Renamed first: half a plan must never be carried out."""
    shutil.rmtree(plan.rename(plan.with_name(f".import-{os.urandom(4).hex()}")), ignore_errors=True)
