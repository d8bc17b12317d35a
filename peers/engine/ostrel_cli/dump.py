"""The command `dump`: what support wants to know of an installation, without any key."""
import platform
import re
import sys

import yaml

from . import VERSION
from .config import profile

MASK = "***"
# Below these names every text counts as a key.
SECRET_NAME = re.compile(r"key|token|secret|passw|credential|auth|cookie|^(env|headers|args)$", re.IGNORECASE)
IN_ADDRESS = re.compile(r"(?<=://)[^/\s]+(?=@)|(?<=\?)\S+")


def dump() -> None:
    own = profile()
    print(f"Ostrel {VERSION}", f"Python {sys.version.split()[0]}", f"System {platform.platform()}",
          f"Profile {own.name} in {own.home}", sep="\n")
    print("\n# .env", *(f"{name}={MASK if value else ''}" for name, value in sorted(own.env.items())), sep="\n")
    try:
        settings = yaml.safe_dump(_masked(own.config), sort_keys=False, allow_unicode=True)
    except ValueError:
        settings = "(can't be read)\n"  # the reader's own words would quote a line of it
    print("\n# config.yaml", settings, sep="\n", end="")
    skills = sorted(path.parent.name for path in (own.home / "skills").glob("**/SKILL.md"))
    print("\n# skills", *skills, sep="\n")


def _masked(value, secret: bool = False):
    if isinstance(value, dict):
        return {name: _masked(inner, secret or bool(SECRET_NAME.search(str(name)))) for name, inner in value.items()}
    if isinstance(value, list):
        return [_masked(inner, secret) for inner in value]
    if secret and value and not isinstance(value, bool):
        return MASK
    return IN_ADDRESS.sub(MASK, value) if isinstance(value, str) else value
