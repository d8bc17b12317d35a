"""Changes `config.yaml`, which belongs to the user: every other line stays as it is."""
import os
from pathlib import Path

import yaml


def set_model(home: Path, fields: dict) -> None:
    file = home / "config.yaml"
    text = file.read_text("utf-8") if file.exists() else ""
    present = (yaml.safe_load(text) or {}).get("model")
    block = yaml.safe_dump({"model": {**(present if isinstance(present, dict) else {}), **fields}}, sort_keys=False,
                           allow_unicode=True)
    begin, end = _place(text)
    staged = file.with_suffix(f".{os.getpid()}.tmp")
    staged.write_text(text[:begin] + block + text[end:], "utf-8")
    staged.replace(file)


def _place(text: str) -> tuple[int, int]:
    """Where the block "model" stands, without the blank and comment lines below it; else the very beginning."""
    document = yaml.compose(text)
    for name, value in document.value if document else []:
        if name.value == "model":
            begin, end = name.start_mark.index, value.end_mark.index
            lines = text[begin:end].splitlines(keepends=True)
            while lines and (not lines[-1].strip() or lines[-1].startswith("#")):
                end -= len(lines.pop())
            return begin, end + (text[end:end + 1] == "\n" and not text[begin:end].endswith("\n"))
    return 0, 0
