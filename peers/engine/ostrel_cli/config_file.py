"""Changes `config.yaml`, which belongs to the user: every other line stays as it is."""
import os
from pathlib import Path

import yaml


def set_model(home: Path, fields: dict) -> None:
    set_fields(home, "model", fields)


def set_fields(home: Path, key: str, fields: dict) -> None:
    present = (yaml.safe_load(_text(home)) or {}).get(key)
    set_block(home, key, {**(present if isinstance(present, dict) else {}), **fields})


def _text(home: Path) -> str:
    file = home / "config.yaml"
    return file.read_text("utf-8") if file.exists() else ""


def set_block(home: Path, key: str, value: dict) -> None:
    file, text = home / "config.yaml", _text(home)
    block = yaml.safe_dump({key: value}, sort_keys=False, allow_unicode=True)
    begin, end = _place(text, key)
    staged = file.with_suffix(f".{os.getpid()}.tmp")
    staged.write_text(text[:begin] + block + text[end:], "utf-8")
    staged.replace(file)


def _place(text: str, key: str) -> tuple[int, int]:
    """Where the block stands, without the blank and comment lines below it; else the very beginning."""
    document = yaml.compose(text)
    for name, value in document.value if document else []:
        if name.value == key:
            begin, end = name.start_mark.index, value.end_mark.index
            lines = text[begin:end].splitlines(keepends=True)
            while lines and (not lines[-1].strip() or lines[-1].startswith("#")):
                end -= len(lines.pop())
            return begin, end + (text[end:end + 1] == "\n" and not text[begin:end].endswith("\n"))
    return 0, 0
