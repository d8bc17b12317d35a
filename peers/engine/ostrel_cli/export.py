"""The command `sessions export`: one stored session as a file that can be given away."""
import html
import json
import re
from pathlib import Path

from agent.store import Store

from .config import profile
from .env_file import read_env

KEYS = re.compile(r"""
    -----BEGIN[A-Z ]*PRIVATE\ KEY-----.*?(?:-----END[A-Z ]*PRIVATE\ KEY-----|\Z)
    | \b(?:[spr]k-[\w-]{8,} | (?:gsk_|gh[pousr]_|github_pat_|glpat-|hf_|xai-|xox[abprs]-|AIza|AKIA|eyJ)[\w.-]{12,})
    | \b(?:Bearer|Authorization["']?\s*[:=]\s*["']?\w+)\s+[\w.~+/=-]+
    | (?:key|token|password|secret)\\?["']?\s*[:=]\s*(?:\\?"[^"\n]*" | '[^'\n]*' | \S+)
    | (?<=:)[^\s/@:]+(?=@)
    """, re.IGNORECASE | re.VERBOSE | re.DOTALL)


def export(stored_id: str, form: str, folder: Path) -> None:
    home = profile().home
    store = Store(home)
    if not store.session(stored_id):
        raise ValueError(f"Session not found: {stored_id}")
    rows, own = store.messages(stored_id), _own_keys(home)
    lines = [{"role": row["role"], "content": _redacted(row["content"] or "", own)} for row in rows]
    texts = {"jsonl": lambda: "".join(json.dumps(line, ensure_ascii=False) + "\n" for line in lines),
             "md": lambda: "".join(f"## {line['role']}\n\n{line['content']}\n\n" for line in lines),
             "html": lambda: "<!doctype html><meta charset=utf-8>" + "".join(
                 f"<h2>{line['role']}</h2><pre>{html.escape(line['content'])}</pre>" for line in lines)}
    folder.mkdir(parents=True, exist_ok=True)
    file = folder / f"{Path(stored_id).name}.{form}"
    file.write_text(texts[form](), "utf-8")
    print(file)


def _own_keys(home: Path) -> list[str]:
    """Whatever form they have. The longest first, since one may be a part of another."""
    named = [value for name, value in read_env(home / ".env").items() if re.search("KEY|TOKEN|SECRET|PASSWORD", name)]
    return sorted((value for value in named if len(value) >= 8), key=len, reverse=True)


def _redacted(text: str, own: list[str]) -> str:
    for key in own:
        text = text.replace(key, "…")
    return KEYS.sub("…", text)

