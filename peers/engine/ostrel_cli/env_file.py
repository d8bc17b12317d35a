"""`.env`, by the rules of python-dotenv: quotes, values over several lines, notes behind a value, `${NAME}`."""
import os
import re
from pathlib import Path

STATEMENT = re.compile(r"""
    [^\S\n]* (?:export[^\S\n]+)? (?:'(?P<quoted>[^']+)' | (?P<name>[^=\#\s'][^=\#\s]*)) [^\S\n]* = [^\S\n]*
    (?: '(?P<single>(?:\\'|[^'])*)' | "(?P<double>(?:\\"|[^"])*)" | (?!["']|[^\S\n])(?P<bare>[^\n]*) )
    [^\S\n]* (?:\#[^\n]*)? (?:\n|\Z)
    | (?:[^=\#\n]*=[^\S\n]* (?:'(?:\\'|[^'])*' | "(?:\\"|[^"])*"))? [^\n]*\n?""", re.VERBOSE)
ESCAPES = dict(zip("abfnrtv", "\a\b\f\n\r\t\v"))


def read_env(path: Path) -> dict[str, str]:
    try:
        text = path.read_text("utf-8-sig", "replace")
    except FileNotFoundError:
        return {}
    found = {}
    for match in STATEMENT.finditer(text):
        if name := match["name"] or match["quoted"]:
            found[name] = re.sub(r"\$\{([^}:]*)(?::-([^}]*))?\}",
                                 lambda it: found.get(it[1], os.environ.get(it[1], it[2] or "")), _value(match))
    return found


def set_env(path: Path, values: dict) -> None:
    """Every other line stays as it is. An empty value takes its name out."""
    if any(not isinstance(value, str) or re.search(r"[\r\n\0]", value) for value in values.values()):
        raise ValueError("A value must be one line of text.")
    text = path.read_text("utf-8-sig") if path.exists() else ""
    kept = "".join(it[0] for it in STATEMENT.finditer(text) if (it["name"] or it["quoted"]) not in values)
    quoted = {name: re.sub(r"([\\'])", r"\\\1", value) for name, value in values.items() if value}
    staged = path.with_name(f".env.{os.getpid()}.tmp")
    staged.write_text("".join([kept, "\n" if kept[-1:] not in ("", "\n") else "",
                               *(f"{name}='{value}'\n" for name, value in quoted.items())]), "utf-8")
    staged.replace(path)


def _value(match: re.Match) -> str:
    if match["single"] is not None:
        return re.sub(r"\\([\\'])", r"\1", match["single"])
    if match["double"] is not None:
        return re.sub(r"""\\([\\'"abfnrtv])""", lambda it: ESCAPES.get(it[1], it[1]), match["double"])
    return re.sub(r"\s+#.*", "", match["bare"]).rstrip()
