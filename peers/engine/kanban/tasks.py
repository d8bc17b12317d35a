"""Tasks, and what each state allows."""
import secrets
import time
from contextlib import suppress

from ostrel_cli.config import profile

OPEN = ("triage", "todo", "scheduled", "ready", "running", "blocked", "review")
MOVES = {"complete": (OPEN, "done"), "archive": ((*OPEN, "done"), "archived"),
         "block": (("todo", "ready", "running"), "blocked"), "unblock": (("blocked",), "ready"),
         "reclaim": (("running",), "ready"), "promote": (("triage", "todo", "scheduled"), "ready"),
         "schedule": (("todo", "ready"), "scheduled"), "specify": (("triage",), "todo")}


def find(kept: dict, task_id: str) -> dict:
    if found := next((it for it in kept["tasks"] if it["id"] == task_id), None):
        return found
    raise ValueError(f"Task not found: {task_id}")


def create(kept: dict, asked) -> dict:
    if not asked.title.strip():
        raise ValueError("A task needs a title.")
    kind, _, path = asked.workspace.partition(":")
    task = {"id": f"t_{secrets.token_hex(4)}", "board": kept["current"], "title": asked.title, "body": asked.body,
            "priority": asked.priority, "workspace_kind": kind, "workspace_path": path or None, "created_by": "user",
            "created_at": int(time.time()), "skills": [], "comments": [], "events": [],
            **dict.fromkeys(("tenant", "started_at", "completed_at", "result", "max_retries"))}
    assign(task, asked.assignee)
    enter(task, "triage" if asked.triage or not asked.assignee else "ready")
    kept["tasks"].append(task)
    return task


def assign(task: dict, assignee: str | None) -> None:
    if task.get("status") == "running":
        raise ValueError("A running task can't be assigned. Reclaim it first.")
    task["assignee"] = profile(assignee).name if assignee else None


def comment(task: dict, body: str) -> None:
    task["comments"].append({"author": "user", "body": body, "created_at": int(time.time())})


def check(task: dict, verb: str) -> None:
    if task["status"] not in MOVES[verb][0]:
        raise ValueError(f"Cannot {verb} a task that is {task['status']}.")


def move(task: dict, verb: str, text: str | None = None) -> None:
    """`text` is the result of a completion, else the reason."""
    check(task, verb)
    if worker := task.pop("worker", None):
        _end(worker)
    if verb == "complete":
        task.update(completed_at=int(time.time()), result=text or task["result"])
    enter(task, MOVES[verb][1], None if verb == "complete" else text)


def enter(task: dict, status: str, reason: str | None = None) -> None:
    task.update(status=status, reason=reason)
    task["events"].append({"kind": status, "reason": reason, "created_at": int(time.time())})


def _end(worker: dict) -> None:
    import psutil

    with suppress(psutil.NoSuchProcess):
        process = psutil.Process(worker["pid"])
        if process.create_time() == worker["born"]:  # else its number is somebody else's by now
            process.terminate()
