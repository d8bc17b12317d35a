"""The command `migrate`: takes from another agent's home what this profile lacks, and says what it left."""
import os
import shutil
import tempfile
from collections.abc import Iterator
from pathlib import Path

from .config import profile, read_env

SAME_FORM = ("config.yaml", "SOUL.md")


def migrate(source: Path) -> None:
    if not source.is_dir():
        raise ValueError(f"There is no folder {source}")
    home = profile().home
    home.mkdir(parents=True, exist_ok=True)
    _take_keys(source / ".env", home / ".env")
    taken_names = {path.parent.name for path in (home / "skills").glob("**/SKILL.md")}
    for category, skill in _skills_in(source / "skills"):
        _take(skill, home / "skills" / category / skill.name, f"the skill {skill.name}", skill.name in taken_names)
        taken_names.add(skill.name)
    for path in sorted(source.iterdir()):
        if path.name in SAME_FORM:
            _take(path, home / path.name, path.name)
        elif path.name not in (".env", "skills"):
            print(f"Left {path.name}: its form is unknown here")
    print("Migration complete. Nothing was changed in the other program's folder.")


def _skills_in(folder: Path) -> Iterator[tuple[str, Path]]:
    """Each with its category, without which it wouldn't be found here. Other programs may have none."""
    for path in sorted(path for path in folder.glob("*") if path.is_dir()):
        within = [path] if (path / "SKILL.md").is_file() else [file.parent for file in sorted(path.glob("*/SKILL.md"))]
        for skill in within:
            yield "migrated" if skill == path else path.name, skill
        if not within:
            print(f"Left skills/{path.name}: there is no skill in it")


def _take_keys(source: Path, target: Path) -> None:
    present, lines = read_env(target), []
    for name, value in read_env(source).items():
        if present.get(name):
            print(f"Left {name}, which is set here already")
        elif value:
            plain = all(letter.isalnum() or letter in "-_.:/+=@," for letter in value)
            escaped = value.replace("\\", "\\\\").replace('"', '\\"').replace("\n", "\\n")
            lines.append(f"{name}={value}\n" if plain else f'{name}="{escaped}"\n')
            print(f"Took {name}")
    if lines:
        open_end = target.exists() and target.read_bytes()[-1:] not in (b"", b"\n")
        with open(target, "a", encoding="utf-8", opener=lambda path, flags: os.open(path, flags, 0o600)) as file:
            file.write("\n" * open_end + "".join(lines))


def _take(source: Path, target: Path, what: str, name_taken: bool = False) -> None:
    if name_taken or os.path.lexists(target):
        print(f"Left {what}, which is here already")
        return
    target.parent.mkdir(parents=True, exist_ok=True)
    with tempfile.TemporaryDirectory(dir=target.parent, prefix=".migrate-") as work:  # whole or not at all
        staged = Path(work, target.name)
        if source.is_dir():
            shutil.copytree(source, staged, symlinks=True)
        else:
            shutil.copy2(source, staged)
        staged.rename(target)
    print(f"Took {what}")
