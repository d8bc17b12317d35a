"""Instructions that the user can call up by name: `skills/CATEGORY/NAME/SKILL.md`, shipped or in the profile,
and the folders below `skills.external_dirs`.
"""
import json
import re
from pathlib import Path

import yaml

from ostrel_cli.config import Profile

SHIPPED = Path(__file__).parent.parent / "skills"


def skills(profile: Profile) -> dict[str, Path]:
    """The profile's own win over external ones of the same name, and those over shipped ones."""
    def sorted_in(folder: Path) -> dict[str, Path]:
        return {file.parent.name: file for file in sorted(folder.glob("*/*/SKILL.md"))}

    external = {_name(file): file for folder in profile.part("skills").get("external_dirs") or []
                for file in sorted(Path(folder).expanduser().glob("**/SKILL.md"))}
    return {**sorted_in(SHIPPED), **external, **sorted_in(profile.home / "skills")}


def _name(file: Path) -> str:
    """What a skill calls itself, whatever its folder is called."""
    found = re.match(r"---\n(.*?)\n---", file.read_text("utf-8"), re.DOTALL)
    try:
        return str(yaml.safe_load(found[1])["name"]).strip()
    except (yaml.YAMLError, TypeError, KeyError):  # no front matter, or none with a name
        return file.parent.name


def description(file: Path) -> str:
    found = re.search(r"^description:\s*(.+)$", file.read_text("utf-8"), re.MULTILINE)
    return found[1].strip() if found else file.parent.name


def count_use(profile: Profile, name: str) -> None:
    file = profile.home / "skills/.usage.json"
    uses = json.loads(file.read_text("utf-8")) if file.exists() else {}
    uses.setdefault(name, {"use_count": 0})["use_count"] += 1
    file.parent.mkdir(parents=True, exist_ok=True)
    file.write_text(json.dumps(uses), "utf-8")
