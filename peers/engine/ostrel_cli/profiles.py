"""The commands `profile ...`."""
import shutil
from pathlib import Path

from . import gateway, skills
from .config import NAME, Profile, profile


def use(name: str) -> None:
    _activate(profile(name))


def show(name: str) -> None:
    found = profile(name)
    print(f"Profile: {found.name}", f"Path: {found.home}", sep="\n")


def create(name: str, source: str | None) -> None:
    root = profile().root
    home = root / "profiles" / name
    if not NAME.fullmatch(name) or name == "default":
        raise ValueError(f"Invalid profile name: {name}")
    template = profile(source).home if source else None
    home.mkdir(parents=True)
    for file in ("config.yaml", ".env", "SOUL.md"):
        if template and (template / file).exists():
            shutil.copy2(template / file, home / file)
    skills.copy_shipped(home)
    show(name)


def delete(name: str) -> None:
    found = profile(name)
    if name == "default":
        raise ValueError("The default profile can't be deleted")
    gateway.end(found.home)
    if _active_file(found).exists() and _active_file(found).read_text("utf-8").strip() == name:
        _activate(profile("default"))
    shutil.rmtree(found.home)


def _activate(found: Profile) -> None:
    found.root.mkdir(parents=True, exist_ok=True)
    _active_file(found).write_text(f"{found.name}\n", "utf-8")


def _active_file(found: Profile) -> Path:
    return found.root / "active_profile"
