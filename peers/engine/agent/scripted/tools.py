"""Scenes in which the model uses tools."""
import asyncio
import json
import re

from agent.skills import count_use, skills

from . import word

PAGE = 65_536  # readers fetch a long result page by page


def file_result(text: str) -> dict:
    return {"content": text, "total_lines": text.count("\n"), "file_size": len(text.encode()), "truncated": False,
            "is_binary": False, "is_image": False, "error": None}


@word("!tool")
async def tools(turn, argument):
    """`!tool:aloud` says before each step what it does; each of `!tool:30` takes thirty seconds."""
    aloud = turn.say if argument == "aloud" else lambda text: None
    seconds = int(argument) if argument.isdigit() else 0.05
    aloud("First I read the file.")
    reading = turn.begin_tool("read_file", {"path": "a.txt"}, "a.txt")
    turn.session.emit("tool.progress", tool_id=reading["tool_id"], name="read_file", args=reading["args"],
                      preview="a.txt")
    await asyncio.sleep(seconds)
    turn.end_tool(reading, file_result("alpha\nbeta\n"), summary="2 lines")
    aloud("Then I press the button.")
    clicking = turn.begin_tool("browser_click", {"ref": "@e3"}, "@e3")
    await asyncio.sleep(seconds)
    turn.end_tool(clicking, {"success": False, "error": "no such element"})
    turn.say("The file has two lines; the page has no such button.")


@word("!long")
async def long_result(turn, argument):
    """An emoji stands at the border of the first page, where careless readers cut it in two."""
    printing = turn.begin_tool("terminal", {"command": "cat long.txt"}, "cat long.txt")
    length = int(argument or 70_000)
    turn.end_tool(printing, ("a" * (PAGE - 1) + "😀😀" + "b" * length)[:length])
    turn.say(f"That were {length} characters.")


@word("!steps")
async def steps(turn, argument):
    """So many steps, as fast as they can be told: by the hundred, each of which is stored before any of it goes out."""
    store = turn.session.store.db
    for first in range(0, int(argument or 100), 100):
        store.execute("BEGIN")
        for number in range(first, min(first + 100, int(argument or 100))):
            listing = turn.begin_tool("terminal", {"command": f"ls {number}"}, f"ls {number}")
            turn.end_tool(listing, f"file {number}")
        store.execute("COMMIT")
        await asyncio.sleep(0)
    turn.say("All steps are taken.")


@word("!skill")
async def use_skill(turn, argument):
    profile = turn.session.profile
    viewing = turn.begin_tool("skill_view", {"name": argument}, argument)
    file = skills(profile).get(argument)
    if not file:
        turn.end_tool(viewing, "", error=f"No skill named {argument}")
        return turn.say("There is no such skill.")
    count_use(profile, argument)
    turn.end_tool(viewing, file.read_text("utf-8"))
    turn.say(f"I follow the skill {argument}.")


@word("!use")
async def use_server(turn, argument):
    """`!use:SERVER/TOOL {…}` calls a tool of an MCP server."""
    server, _, tool = argument.partition("/")
    given = re.search(r"\{.*}", turn.prompt.text, re.S)
    arguments = json.loads(given[0]) if given else {}
    try:
        result = await turn.session.toolbox.call(server, tool, arguments)
    except RuntimeError as error:
        turn.end_tool(turn.begin_tool(f"mcp_{server}_{tool}", arguments), "", error=str(error))
        return turn.say(f"{server} failed.")
    turn.end_tool(turn.begin_tool(f"mcp_{server}_{tool}", arguments), result)
    turn.say(f"{server} answers: {result}")
