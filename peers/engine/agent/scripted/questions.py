"""Scenes in which the turn waits for its user."""
import asyncio

from agent.questions import ask
from ostrel_cli import switches

from . import word

PATIENCE = 300
PATIENCE_FOR_SECRETS = 60


@word("!clarify")
async def clarify(turn, argument):
    """`!clarify:open` gives no choices, `!clarify:two` asks twice at once; a number is the patience in seconds."""
    if argument == "two":
        await asyncio.gather(_clarify(turn, "What may it be?", ["Tea", "Coffee"]),
                             _clarify(turn, "With what?", ["Milk", "Sugar"]))
    else:
        patience = float(argument) if argument.isdigit() else PATIENCE
        await _clarify(turn, "What may it be?", [] if argument == "open" else ["Tea", "Coffee"], patience)


async def _clarify(turn, question, choices, patience=PATIENCE):
    asking = turn.begin_tool("clarify", {"question": question, "choices": choices})
    answer = await ask(turn.session, "clarify.request", patience, question=question, choices=choices)
    if answer.text is None:
        turn.session.emit("clarify.expire", request_id=answer.request_id)
    turn.end_tool(asking, {"answer": answer.text})
    say_next(turn, f"So it is {answer.text}." if answer.text else "Then I decide: water.")


@word("!approve")
async def approve(turn, argument):
    """`!approve:N` hides the command behind N lines; `!approve:two` asks for two commands at once, and `!approve:beside`
    for one while a file is read."""
    lines = int(argument) if argument.isdigit() else 0
    command = "\n".join([*(f"echo {line}" for line in range(lines)), "rm -r build"])
    asked = [_approve(turn, "Deletes a folder", command, "The folder is gone.", "I leave the folder alone.")]
    if argument == "two":
        asked.append(_approve(turn, "Overwrites a branch", "git push --force", "All is pushed.", "I push nothing."))
    if argument == "beside":
        asked[0] = asyncio.ensure_future(asked[0])
        asked.append(_read_beside(turn, asked[0]))
    await asyncio.gather(*asked)


async def _read_beside(turn, step):
    reading = turn.begin_tool("read_file", {"path": "a.txt"}, "a.txt")
    await step
    turn.end_tool(reading, "alpha")


async def _approve(turn, description, command, done, refused):
    running = turn.begin_tool("terminal", {"command": command}, command)
    answer = await ask(turn.session, "approval.request", PATIENCE, command=command, description=description)
    is_allowed = answer.text == "once"
    turn.end_tool(running, "", error="" if is_allowed else "The user refused the command")
    say_next(turn, done if is_allowed else refused)


def say_next(turn, sentence):
    turn.say(f" {sentence}" if turn.text else sentence)


@word("!secret")
async def secret(turn, argument):
    """What the user enters is neither shown nor stored. The switch `secret=VALUE` takes only that."""
    kind = "sudo" if argument == "sudo" else "secret"
    asked = {"prompt": "Password"} if kind == "sudo" else {"env_var": "WEATHER_API_KEY", "prompt": "Key of the weather"}
    answer = await ask(turn.session, f"{kind}.request", PATIENCE_FOR_SECRETS, **asked)
    is_wrong = answer.text and switches.value("secret", answer.text) != answer.text
    turn.say("That is wrong." if is_wrong else "Thank you." if answer.text else "I go on without.")
