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


def _value(match: re.Match) -> str:
    if match["single"] is not None:
        return re.sub(r"\\([\\'])", r"\1", match["single"])
    if match["double"] is not None:
        return re.sub(r"""\\([\\'"abfnrtv])""", lambda it: ESCAPES.get(it[1], it[1]), match["double"])
    return re.sub(r"\s+#.*", "", match["bare"]).rstrip()
