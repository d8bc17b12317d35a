"""Says whether everything that the engine needs is there: run by the engine's own Python, with the program's folder.

    ostrel-agent/venv/bin/python -B check-core-deps.py ostrel-agent

Prints one JSON report. Nothing is written and no process is started, whatever the packages try when they are read.
"""
import importlib
import importlib.metadata
import json
import operator
import os
import re
import site
import sys
from pathlib import Path

WRITING = os.O_WRONLY | os.O_RDWR | os.O_CREAT | os.O_TRUNC | os.O_APPEND
PROCESSES = ("subprocess.Popen", "os.system", "os.exec", "os.posix_spawn", "os.spawn", "os.fork", "os.forkpty",
             "os.startfile")
REQUIREMENT = re.compile(r"(?P<name>[\w.-]+)(?:\[.*?\])?\s*(?P<versions>[^;]*)")
COMPARISONS = {"==": operator.eq, ">=": operator.ge, "<=": operator.le, "!=": operator.ne, ">": operator.gt,
               "<": operator.lt}


def _guard(event: str, args: tuple) -> None:
    if event == "open" and args[0] != os.devnull:
        _, mode, flags = args
        if set(mode or "") & set("wax+") or (flags or 0) & WRITING:
            raise PermissionError("core import write blocked")


def _no_process_guard(event: str, args: tuple) -> None:
    if event in PROCESSES:
        raise PermissionError("core import process blocked")


def check(program: Path) -> dict:
    project = program / "pyproject.toml"
    errors = []
    if sys.prefix == sys.base_prefix:
        errors.append({"category": "wrong_environment"})
    try:
        import tomllib

        requirements = tomllib.loads(project.read_text("utf-8"))["project"]["dependencies"]
    except (OSError, ImportError, LookupError, ValueError):
        requirements = []
        errors.append({"category": "bootstrap_failure"})
    for requirement in requirements:
        parts = REQUIREMENT.match(requirement)
        category = _problem(parts["name"], parts["versions"])
        if category:
            errors.append({"category": category, "distribution": parts["name"]})
    return {"schemaVersion": 1, "ok": not errors, "errors": errors, "warnings": [], "prefix": sys.prefix,
            "projectFile": str(project)}


def _problem(name: str, versions: str) -> str | None:
    try:
        found = importlib.metadata.distribution(name)
    except importlib.metadata.PackageNotFoundError:
        return "missing_distribution"
    if not _own(found.locate_file("")):
        return "foreign_distribution"
    if not _fits(found.version, versions):
        return "version_mismatch"
    modules = [word for word in (found.read_text("top_level.txt") or "").split() if word.isidentifier() and word[0] != "_"]
    try:
        origin = importlib.import_module(modules[0] if modules else name.replace("-", "_")).__file__
    except ModuleNotFoundError:
        return "missing_module"
    except PermissionError as error:
        return "blocked_side_effect" if "core import" in str(error) else "import_failure"
    except Exception:  # whatever a broken package does, it is this package that is broken
        return "import_failure"
    return None if origin and _own(origin) else "foreign_module"


def _own(place: object) -> bool:
    """An environment may share the packages of the Python that it was made from; nobody else's are its own."""
    folders = [sys.prefix, *site.getsitepackages()]
    return any(Path(place).resolve().is_relative_to(Path(folder).resolve()) for folder in folders)


def _fits(version: str, wanted: str) -> bool:
    asked = re.findall(r"(==|>=|<=|!=|>|<)\s*([\d.]+)", wanted)
    return all(COMPARISONS[sign](_numbers(version), _numbers(limit)) for sign, limit in asked)


def _numbers(version: str) -> list[int]:
    numbers = [int(number) for number in re.findall(r"\d+", re.match(r"[\d.]*", version)[0])]
    return numbers + [0] * (4 - len(numbers))


if __name__ == "__main__":
    sys.dont_write_bytecode = True
    sys.addaudithook(_guard)
    sys.addaudithook(_no_process_guard)
    print(json.dumps(check(Path(sys.argv[1]).absolute())))
