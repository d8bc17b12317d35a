"""The engine's command line and its web server."""

VERSION = "0.9.7"
