"""Each task is worked off by a process of its own, which outlives the command that started it."""
import asyncio
import os
import time

import psutil

from agent import unattended
from ostrel_cli._subprocess_compat import start_engine
from ostrel_cli.config import profile

from . import boards, tasks


def dispatch(dry_run: bool) -> dict:
    with boards.changing() as kept:
        ready = [it for it in kept["tasks"] if it["board"] == kept["current"] and it["status"] == "ready"]
        for task in [] if dry_run else sorted(ready, key=lambda it: -it["priority"]):
            pid = start_engine([*profile().words, "kanban", "work", task["id"]]).pid
            task.update(worker={"pid": pid, "born": psutil.Process(pid).create_time()}, started_at=int(time.time()))
            tasks.enter(task, "running")
    return {"spawned": [it["id"] for it in ready], "dry_run": dry_run}


def work(task_id: str) -> None:
    with boards.changing() as kept:  # waits until the dispatcher has written its claim
        task = tasks.find(kept, task_id)
    if not _is_mine(task):
        return
    outcome = _ask(task, "")
    with boards.changing() as kept:
        task = tasks.find(kept, task_id)
        if _is_mine(task):
            del task["worker"]
            tasks.move(task, "block" if outcome.error else "complete", outcome.error or outcome.text)


def specify(task_id: str) -> None:
    task = tasks.find(boards.read(), task_id)
    tasks.check(task, "specify")
    outcome = _ask(task, "Work out what this task asks for:")
    if outcome.error:
        raise RuntimeError(outcome.error)
    with boards.changing() as kept:
        task = tasks.find(kept, task_id)
        tasks.move(task, "specify")
        task["body"] = "\n\n".join(filter(None, [task["body"], outcome.text]))


def _is_mine(task: dict) -> bool:
    return task.get("worker", {}).get("pid") == os.getpid()


def _ask(task: dict, instruction: str) -> unattended.Outcome:
    text = "\n\n".join(filter(None, [instruction, task["title"], task["body"]]))
    try:
        return asyncio.run(unattended.answer(profile(task["assignee"]), "kanban", text, cwd=task["workspace_path"] or ""))
    except ValueError as error:  # the assignee was deleted
        return unattended.Outcome(error=str(error))
