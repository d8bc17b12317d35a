"""Scenes in which the turn waits for its user."""
from agent.questions import ask
from ostrel_cli import switches

from . import word

PATIENCE = 300
PATIENCE_FOR_SECRETS = 60


@word("!clarify")
async def clarify(turn, argument):
    """`!clarify:open` gives no choices; a number is the patience in seconds."""
    choices = [] if argument == "open" else ["Tea", "Coffee"]
    patience = float(argument) if argument.isdigit() else PATIENCE
    asking = turn.begin_tool("clarify", {"question": "What may it be?", "choices": choices})
    answer = await ask(turn.session, "clarify.request", patience, question="What may it be?", choices=choices)
    if answer.text is None:
        turn.session.emit("clarify.expire", request_id=answer.request_id)
    turn.end_tool(asking, {"answer": answer.text})
    turn.say(f"So it is {answer.text}." if answer.text else "Then I decide: water.")


@word("!approve")
async def approve(turn, argument):
    """`!approve:N` hides the command behind N lines."""
    command = "\n".join([*(f"echo {line}" for line in range(int(argument or 0))), "rm -r build"])
    running = turn.begin_tool("terminal", {"command": command}, command)
    answer = await ask(turn.session, "approval.request", PATIENCE, command=command, description="Deletes a folder")
    if answer.text == "once":
        turn.end_tool(running, "")
        turn.say("The folder is gone.")
    else:
        turn.end_tool(running, "", error="The user refused the command")
        turn.say("I leave the folder alone.")


@word("!secret")
async def secret(turn, argument):
    """What the user enters is neither shown nor stored. The switch `secret=VALUE` takes only that."""
    kind = "sudo" if argument == "sudo" else "secret"
    asked = {"prompt": "Password"} if kind == "sudo" else {"env_var": "WEATHER_API_KEY", "prompt": "Key of the weather"}
    answer = await ask(turn.session, f"{kind}.request", PATIENCE_FOR_SECRETS, **asked)
    is_wrong = answer.text and switches.value("secret", answer.text) != answer.text
    turn.say("That is wrong." if is_wrong else "Thank you." if answer.text else "I go on without.")
