"""The toolsets and MCP servers of one conversation: as `config.yaml` had them when it was opened."""
import asyncio
import re
from collections.abc import Callable

from ostrel_cli.config import Profile

from . import mcp

TOOLSET_OF = {"read_file": "file", "write_file": "file", "browser_click": "browser", "terminal": "terminal",
              "skill_view": "skills", "clarify": "clarify", "delegate_task": "delegation"}


class SwitchedOff(Exception):
    pass


def servers_of(profile: Profile) -> dict[str, dict]:
    return {str(name): entry if isinstance(entry, dict) else {} for name, entry in profile.part("mcp_servers").items()}


def with_secrets(profile: Profile, value):
    """`${NAME}` stands for a variable of the profile."""
    if isinstance(value, dict):
        return {name: with_secrets(profile, inner) for name, inner in value.items()}
    return re.sub(r"\$\{(\w+)}", lambda found: profile.variable(found[1]), value) if isinstance(value, str) else value


class Toolbox:
    def __init__(self, profile: Profile, platform: str):
        try:
            (now := profile.fresh()).config
        except ValueError:  # half edited by hand
            now = profile
        lists = now.part("platform_toolsets")
        self.toolsets = lists.get(platform, lists.get("cli"))
        self.servers = with_secrets(now, servers_of(now))
        self.states = {name: "connecting" if mcp.is_enabled(entry) else "disabled" for name, entry in self.servers.items()}
        self.connecting: list[asyncio.Task] | None = None

    def require(self, tool: str) -> None:
        toolset = TOOLSET_OF.get(tool)
        if toolset and isinstance(self.toolsets, list) and toolset not in self.toolsets:
            raise SwitchedOff(f"I may not use {tool}: the toolset {toolset} is switched off.")

    def report(self, changed: Callable[[], None]) -> list[dict]:
        """The first call begins to connect; `changed` hears of each outcome."""
        if self.connecting is None:
            self.connecting = [asyncio.create_task(self._connect(name, changed))
                               for name, state in self.states.items() if state == "connecting"]
        return [{"name": name, "connected": state == "connected", "disabled": state == "disabled", "status": state}
                for name, state in self.states.items()]

    async def _connect(self, name: str, changed: Callable[[], None]) -> None:
        try:
            await asyncio.to_thread(mcp.tools, self.servers[name])
            self.states[name] = "connected"
        except RuntimeError:
            self.states[name] = "failed"
        changed()

    async def call(self, server: str, tool: str, arguments: dict) -> str:
        if self.states.get(server, "disabled") == "disabled":
            raise SwitchedOff(f"This conversation has no server named {server}.")
        result = await asyncio.to_thread(mcp.ask, self.servers[server], "tools/call", {"name": tool, "arguments": arguments})
        return "\n".join(part.get("text", "") for part in result.get("content") or [])
