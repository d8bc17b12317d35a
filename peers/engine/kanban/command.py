"""The command `kanban`. What it has to tell, it prints as JSON."""
import json

from . import boards, tasks


def add_to(parser) -> None:
    parser.set_defaults(run=_run)
    verbs = parser.add_subparsers(required=True)

    def verb(name: str, *positionals: str, flags=(), group=verbs, prefix=""):
        added = group.add_parser(name)
        added.set_defaults(verb=prefix + name)
        for positional in positionals:
            added.add_argument(positional.rstrip("?"), nargs="?" if positional.endswith("?") else None)
        for flag in ("--json", *flags):
            added.add_argument(flag, action="store_true")
        return added

    of_boards = {"group": verbs.add_parser("boards").add_subparsers(required=True), "prefix": "boards "}
    verb("list", flags=["--all"], **of_boards)
    verb("current", **of_boards)
    verb("switch", "slug", **of_boards)
    verb("create", "slug", flags=["--switch"], **of_boards).add_argument("--name")
    verb("remove", "slug", flags=["--delete"], **of_boards)

    verb("list", flags=["--archived"])
    verb("dispatch", flags=["--dry-run"])
    create = verb("create", "title", flags=["--triage"])
    create.add_argument("--body")
    create.add_argument("--assignee")
    create.add_argument("--priority", type=int, default=0)
    create.add_argument("--workspace", default="scratch")
    verb("comment", "id", "text")
    for name in ("show", "work", "assign", *tasks.MOVES):
        verb(name, "id", "text?")


def _run(asked) -> None:
    if asked.verb in ("dispatch", "work", "specify"):
        from . import workers

        told = workers.dispatch(asked.dry_run) if asked.verb == "dispatch" else getattr(workers, asked.verb)(asked.id)
    else:
        with boards.changing() as kept:
            told = (_on_boards if asked.verb.startswith("boards ") else _on_tasks)(kept, asked)
    if told is not None:
        print(json.dumps(told, ensure_ascii=False))


def _on_boards(kept: dict, asked):
    match asked.verb.removeprefix("boards "):
        case "list":
            return [it for it in kept["boards"] if asked.all or not it["archived"]]
        case "current":
            return boards.find(kept, kept["current"])
        case "switch":
            boards.switch(kept, asked.slug)
        case "remove":
            boards.remove(kept, asked.slug, asked.delete)
        case "create":
            board = boards.create(kept, asked.slug, asked.name)
            if asked.switch:
                boards.switch(kept, asked.slug)
            return board


def _on_tasks(kept: dict, asked):
    match asked.verb:
        case "list":
            return [_card(it) for it in kept["tasks"]
                    if it["board"] == kept["current"] and (asked.archived or it["status"] != "archived")]
        case "create":
            return _card(tasks.create(kept, asked))
        case "show":
            task = tasks.find(kept, asked.id)
            return {"task": _card(task), "comments": task["comments"], "events": task["events"]}
        case "assign":
            tasks.assign(tasks.find(kept, asked.id), asked.text)
        case "comment":
            tasks.comment(tasks.find(kept, asked.id), asked.text)
        case verb:
            tasks.move(tasks.find(kept, asked.id), verb, asked.text)


def _card(task: dict) -> dict:
    return {name: value for name, value in task.items() if name not in ("comments", "events", "worker")}
