"""`kanban.json` of a profile: its boards, the current one, and the tasks of all of them."""
import re

from ostrel_cli import json_file
from ostrel_cli.config import profile


def _empty() -> dict:
    return {"current": "default", "boards": [{"slug": "default", "name": "Default", "archived": False}], "tasks": []}


def read() -> dict:
    return json_file.read(profile().home / "kanban.json", _empty())


def changing():
    return json_file.changing(profile().home / "kanban.json", _empty())


def find(kept: dict, slug: str) -> dict:
    if found := next((it for it in kept["boards"] if it["slug"] == slug and not it["archived"]), None):
        return found
    raise ValueError(f"Board not found: {slug}")


def switch(kept: dict, slug: str) -> None:
    kept["current"] = find(kept, slug)["slug"]


def create(kept: dict, slug: str, name: str | None) -> dict:
    if not re.fullmatch(r"[a-z0-9][a-z0-9-]{0,63}", slug):
        raise ValueError(f"A slug is made of small letters, digits and hyphens: {slug}")
    if any(it["slug"] == slug for it in kept["boards"]):
        raise ValueError(f"The board {slug} exists already.")
    kept["boards"].append({"slug": slug, "name": name or slug, "archived": False})
    return kept["boards"][-1]


def remove(kept: dict, slug: str, for_good: bool) -> None:
    board = find(kept, slug)
    if slug == "default":
        raise ValueError("The default board can't be removed.")
    if any(it["board"] == slug and it["status"] == "running" for it in kept["tasks"]):
        raise ValueError("A task of this board is still running.")
    board["archived"] = True
    if for_good:
        kept["boards"].remove(board)
        kept["tasks"] = [it for it in kept["tasks"] if it["board"] != slug]
    if kept["current"] == slug:
        kept["current"] = "default"
