"""The command `sessions export`: a conversation as a file that can be given away."""
import html
import json
import re
from pathlib import Path

from agent.store import Store

from .config import profile

KEYS = re.compile(r"\b(?:sk-[\w-]{8,}|(?:api[_-]?key|token|password|secret)\s*[:=]\s*\S+)", re.IGNORECASE)


def export(stored_id: str, form: str, folder: Path) -> None:
    rows = _find(stored_id)
    lines = [{"role": row["role"], "content": KEYS.sub("…", row["content"] or "")} for row in rows]
    texts = {"jsonl": lambda: "".join(json.dumps(line, ensure_ascii=False) + "\n" for line in lines),
             "md": lambda: "".join(f"## {line['role']}\n\n{line['content']}\n\n" for line in lines),
             "html": lambda: "<!doctype html><meta charset=utf-8>" + "".join(
                 f"<h2>{line['role']}</h2><pre>{html.escape(line['content'])}</pre>" for line in lines)}
    folder.mkdir(parents=True, exist_ok=True)
    file = folder / f"{Path(stored_id).name}.{form}"
    file.write_text(texts[form](), "utf-8")
    print(file)


def _find(stored_id: str) -> list:
    """Nobody says which profile the conversation belongs to."""
    root = profile().root
    for home in (root, *sorted((root / "profiles").glob("*"))):
        if (home / "state.db").exists():
            store = Store(home)
            if store.session(stored_id):
                return store.messages(stored_id)
    raise ValueError(f"Session not found: {stored_id}")
