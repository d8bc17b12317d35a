"""The command `cron`."""
from ostrel_cli.config import profile

from . import jobs


def add_to(parser) -> None:
    parser.set_defaults(run=_run)
    verbs = parser.add_subparsers(dest="verb", required=True)
    verbs.add_parser("list").add_argument("--all", action="store_true")
    create, edit = verbs.add_parser("create"), verbs.add_parser("edit")
    create.add_argument("schedule")
    create.add_argument("prompt", nargs="?")
    for name in ("--name", "--deliver", "--provider", "--model", "--base-url"):
        create.add_argument(name)
        edit.add_argument(name)
    edit.add_argument("--schedule")
    edit.add_argument("--prompt")
    for verb in (edit, *map(verbs.add_parser, ("remove", "pause", "resume", "run"))):
        verb.add_argument("id")


def _run(asked) -> None:
    own = profile()
    if asked.verb == "list":
        print("\n\n".join(map(_described, jobs.listed(own, asked.all))) or "No scheduled jobs.")
    elif asked.verb == "create":
        print("Created job:", jobs.create(own, vars(asked))["id"])
    elif asked.verb == "edit":
        jobs.edit(own, asked.id, vars(asked))
    elif asked.verb == "remove":
        jobs.remove(own, asked.id)
    elif asked.verb == "run":
        import asyncio

        from .scheduler import run

        print(f"Ran now: {asyncio.run(run(own, asked.id))}.")
    else:
        jobs.switch(own, asked.id, asked.verb == "resume")


def _described(job: dict) -> str:
    fields = {"Name": job["name"], "Schedule": job["schedule"], "Prompt": job["prompt"],
              "Repeat": f"{job['repeat']['completed']}/∞", "Next run": job["next_run_at"],
              "Last run": job.get("last_run_at") and f"{job['last_run_at']} {job['last_status']}",
              "Error": job.get("last_error"), "Delivery error": job.get("last_delivery_error"), "Deliver": job["deliver"],
              "Provider": job.get("provider"), "Model": job.get("model"), "Base URL": job.get("base_url")}
    lines = [f"    {name}: {' '.join(value.split())}" for name, value in fields.items() if value]
    return "\n".join([f"  {job['id']} [{'active' if job['enabled'] else 'paused'}]", *lines])
