"""Prepares the process before any other module of the engine is read."""
import sys


def run() -> None:
    for stream in (sys.stdout, sys.stderr):
        stream.reconfigure(encoding="utf-8", errors="replace", line_buffering=True)

    from ostrel_cli.main import main

    sys.exit(main(sys.argv[1:]))
