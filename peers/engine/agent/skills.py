"""Instructions that the user can call up by name: `skills/CATEGORY/NAME/SKILL.md`, shipped or in the profile."""
import json
import re
from pathlib import Path

from ostrel_cli.config import Profile

SHIPPED = Path(__file__).parent.parent / "skills"


def skills(profile: Profile) -> dict[str, Path]:
    """The profile's own win over shipped ones of the same name."""
    return {file.parent.name: file for folder in (SHIPPED, profile.home / "skills")
            for file in sorted(folder.glob("*/*/SKILL.md"))}


def description(file: Path) -> str:
    found = re.search(r"^description:\s*(.+)$", file.read_text("utf-8"), re.MULTILINE)
    return found[1].strip() if found else file.parent.name


def count_use(profile: Profile, name: str) -> None:
    file = profile.home / "skills/.usage.json"
    uses = json.loads(file.read_text("utf-8")) if file.exists() else {}
    uses.setdefault(name, {"use_count": 0})["use_count"] += 1
    file.parent.mkdir(parents=True, exist_ok=True)
    file.write_text(json.dumps(uses), "utf-8")
