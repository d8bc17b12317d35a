"""Prepares the process before any other module of the engine is read."""
import os
import sys


def run() -> None:
    os.umask(0o077)  # conversations, keys and logs are for this user only
    for stream in (sys.stdout, sys.stderr):
        stream.reconfigure(encoding="utf-8", errors="replace", line_buffering=True)

    from ostrel_cli.main import main

    sys.exit(main(sys.argv[1:]))
