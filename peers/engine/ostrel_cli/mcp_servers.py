"""A profile's MCP servers, and the few that this engine knows by itself."""
import sys
from pathlib import Path

from agent import mcp
from agent.toolbox import servers_of, with_secrets

from .config import Profile, profile
from .config_file import set_block

CLOCK = Path(__file__).parent.parent / "scripts" / "clock_server.py"
CATALOG = {"clock": ("Tells the date and time in any time zone", {"command": sys.executable, "args": [str(CLOCK)]})}


def entry_of(chosen: Profile, name: str) -> dict:
    if name not in servers_of(chosen):
        raise ValueError(f"No MCP server named {name}")
    return servers_of(chosen)[name]


def put(chosen: Profile, name: str, entry: dict | None) -> None:
    """Without an entry the server is removed."""
    servers = {**servers_of(chosen), name: entry}
    set_block(chosen.home, "mcp_servers", {key: value for key, value in servers.items() if value is not None})


def add(chosen: Profile, name: str, entry: dict) -> None:
    if name in servers_of(chosen):
        raise ValueError(f'MCP server "{name}" already exists.')
    put(chosen, name, {**entry, "enabled": True})


def tools(chosen: Profile, name: str, **how) -> list[dict]:
    return mcp.tools(with_secrets(chosen, entry_of(chosen, name)), **how)


def install(chosen: Profile, name: str) -> None:
    if name not in CATALOG:
        raise ValueError(f"The catalog has no server named {name}")
    add(chosen, name, CATALOG[name][1])


def command(action: str, name: str) -> None:
    own = profile()
    if action == "install":
        install(own, name)
        print(f"Installed {name}.")
    elif action == "test":  # more patient than any caller: ending a server that hangs is up to them
        found = tools(own, name, seconds=600, loud=True)
        print(f"Connected to {name}.", *(f"{tool['name']}  {tool['description']}" for tool in found), sep="\n")
    else:
        print("Name  Status  Description", "----  ------  -----------", sep="\n")
        for known, (description, _) in CATALOG.items():
            print(known, "installed" if known in servers_of(own) else "available", description, sep="  ")
