"""Profiles: where each one lives, and its settings, which are read once a process."""
import os
import re
from dataclasses import dataclass, replace
from functools import cache, cached_property
from pathlib import Path

import yaml

from .env_file import read_env

NAME = re.compile(r"[a-z0-9][a-z0-9_-]{0,63}")
in_gateway = False


@dataclass(frozen=True)
class Profile:
    name: str
    home: Path
    root: Path

    @property
    def words(self) -> list[str]:
        """What names it on the command line; the default profile goes without."""
        return [] if self.name == "default" else ["--profile", self.name]

    @cached_property
    def config(self) -> dict:
        """`config.yaml`, or nothing when it is missing."""
        try:
            found = yaml.safe_load((self.home / "config.yaml").read_text("utf-8"))
        except FileNotFoundError:
            found = None
        except yaml.YAMLError as error:
            raise ValueError(f"config.yaml can't be read: {' '.join(str(error).split())}") from None
        return found if isinstance(found, dict) else {}

    @cached_property
    def env(self) -> dict[str, str]:
        return read_env(self.home / ".env")

    def part(self, name: str) -> dict:
        """A mapping of `config.yaml`; empty when it is something else."""
        found = self.config.get(name)
        return found if isinstance(found, dict) else {}

    def model(self) -> dict:
        """The `model` block as it stands now: a change of the model alone restarts nothing."""
        try:
            return self.fresh().part("model")
        except ValueError:  # half edited by hand
            return self.part("model")

    def variable(self, name: str) -> str:
        """The process's own value wins, so that managed keys hold against the profile's."""
        if in_gateway and self.name != _start()[1]:  # its variables hold its own profile's keys
            return self.env.get(name) or os.environ.get(name) or ""
        return os.environ.get(name) or self.env.get(name) or ""

    def fresh(self) -> "Profile":
        """With its files as they stand now, for the few settings that count at once."""
        return replace(self)


@cache
def _start() -> tuple[Path, str]:
    """The data root and this process's profile. `OSTREL_HOME` may name either the root or the profile's own home."""
    home = Path(os.environ.get("OSTREL_HOME") or Path.home() / ".ostrel").absolute()
    name = os.environ.get("OSTREL_PROFILE") or "default"
    if not NAME.fullmatch(name):
        raise ValueError(f"Invalid profile name: {name}")
    if name != "default" and home.parts[-2:] == ("profiles", name):
        return home.parent.parent, name
    return home, name


@cache
def _profile(name: str) -> Profile:
    root, _ = _start()
    return Profile(name, root if name == "default" else root / "profiles" / name, root)


def profile(name: str | None = None) -> Profile:
    """A profile by name, or this process's own. Fails when there is none of that name."""
    name = name or _start()[1]
    if not NAME.fullmatch(name):
        raise ValueError(f"Invalid profile name: {name}")
    found = _profile(name)
    if name != "default" and not found.home.is_dir():
        raise ValueError(f"Profile not found: {name}")
    return found


def get_ostrel_home() -> Path:
    return profile().home


def load_config() -> dict:
    return profile().fresh().config
