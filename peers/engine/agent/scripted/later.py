"""Scenes that go on after their turn, and then bring a turn of the engine's own."""
import asyncio
import uuid

from agent.activity import work

from . import word

GOALS = ("Read the plan", "Check the figures", "Ask the archive")


@word("!delegate")
async def delegate(turn, argument):
    """A batch of three tasks of so many seconds, one of which fails; `!delegate:now` waits for them inside the turn."""
    session = turn.session
    calling = turn.begin_tool("delegate_task", {"tasks": [{"goal": goal} for goal in GOALS]}, f"{len(GOALS)} tasks")
    if argument == "now":
        start(session, {})
        await finish(session, {})
        statuses = ["completed", "completed", "failed"]
        turn.end_tool(calling, {"results": [{"status": status} for status in statuses]})
        return turn.say("Two of three tasks are done.")
    batch = f"deleg_{uuid.uuid4().hex[:8]}"
    dispatched = {"status": "dispatched", "mode": "background", "delegation_id": batch, "count": len(GOALS)}
    turn.end_tool(calling, dispatched)
    start(session, {"delegation_id": batch})
    turn.say("Three helpers are at work.")
    session.afterwards(complete(session, batch, float(argument or 0.1)))


async def complete(session, batch: str, seconds: float) -> None:
    with work("active_delegations"):
        await finish(session, {"delegation_id": batch}, seconds)
        counts = {"delegation_id": batch, "task_count": 3, "completed_count": 2, "failed_count": 1}
        session.go_on(f"The delegated tasks {batch} have ended.", "Two of three tasks are done.",
                      display_kind="async_delegation_complete", display_metadata=counts)


def task(index: int) -> dict:
    return {"subagent_id": f"helper-{index + 1}", "task_index": index, "task_count": len(GOALS), "goal": GOALS[index]}


def start(session, batch: dict) -> None:
    for index in range(len(GOALS)):
        session.emit("subagent.start", **task(index), **batch)


async def finish(session, batch: dict, seconds: float = 0.1) -> None:
    for index, goal in enumerate(GOALS):
        await asyncio.sleep(seconds)
        session.emit("subagent.thinking", **task(index), **batch, text="Looking for the file")
        session.emit("subagent.tool", **task(index), **batch, tool_name="read_file", tool_preview="notes")
        failed = index == len(GOALS) - 1
        session.keep_helper(goal, "No answer" if failed else "Done")
        session.emit("subagent.complete", **task(index), **batch, status="failed" if failed else "completed",
                     summary="No answer" if failed else "Done", duration_seconds=0.1, input_tokens=120,
                     output_tokens=30, api_calls=1)


@word("!process")
async def process(turn, argument):
    turn.say("I started the build and tell you when it ends.")
    turn.session.afterwards(notify(turn.session))


async def notify(session) -> None:
    with work("process_completions"):
        await asyncio.sleep(0.2)
        session.go_on("The build has ended with exit code 0.", "The build is done.",
                      display_kind="process_notification")
