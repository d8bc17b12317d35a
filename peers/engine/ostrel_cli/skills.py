"""The commands `skills ...`, and the copies of the shipped skills that each profile gets."""
import hashlib
import os
import shutil
import tempfile
from pathlib import Path

from agent.skills import SHIPPED

from .config import profile


def install(identifier: str) -> None:
    """Its only source is the shipped skills. Like the engine, it ends normally when it finds nothing."""
    print(f"Resolving '{identifier}'...")
    found = [skill for skill in _skills_in(SHIPPED) if identifier in (skill.name, _slot(skill))]
    if not found:
        print(f"No exact match for '{identifier}'.")
    elif (profile().home / "skills" / _slot(found[0])).exists():
        print(f"Error: '{found[0].name}' is already installed.")
    else:
        _copy(found[0], profile().home)
        print(f"Installed: {_slot(found[0])}")


def uninstall(name: str) -> None:
    found = [skill for skill in _skills_in(profile().home / "skills") if skill.name == name]
    if found:
        shutil.rmtree(found[0])
    print(f"Uninstalled '{name}'." if found else f"No skill named '{name}' is installed.")


def copy_shipped(home: Path) -> None:
    """Each is copied once: one that the user has changed or removed since stays so."""
    manifest = home / "skills/.bundled_manifest"
    lines = manifest.read_text("utf-8").splitlines() if manifest.exists() else []
    for skill in _skills_in(SHIPPED):
        if skill.name not in [line.split(":")[0] for line in lines] and _copy(skill, home):
            with manifest.open("a", encoding="utf-8") as file:
                file.write(f"{skill.name}:{hashlib.sha256((skill / 'SKILL.md').read_bytes()).hexdigest()}\n")


def _copy(skill: Path, home: Path) -> bool:
    """By rename, since a profile's gateway and dashboard may start in the same moment. False when the place is taken."""
    place = home / "skills" / _slot(skill)
    place.parent.mkdir(parents=True, exist_ok=True)
    with tempfile.TemporaryDirectory(dir=home) as staging:
        try:
            os.rename(shutil.copytree(skill, Path(staging) / skill.name), place)
        except OSError:
            return False
    return True


def _skills_in(folder: Path) -> list[Path]:
    return [file.parent for file in sorted(folder.glob("*/*/SKILL.md"))]


def _slot(skill: Path) -> str:
    return f"{skill.parent.name}/{skill.name}"
