"""Scenes of an answer: how it streams, fails or stops."""
import asyncio

from agent.failures import Refused, TurnFailed

from . import word

FAILURES = {"payload": "request payload too large", "ECONNREFUSED": "APIConnectionError: ECONNREFUSED"}


@word("!think")
async def think(turn, argument):
    for part in ("First I look at ", "what is asked. ", "Then I answer."):
        turn.think(part)
        await asyncio.sleep(0.05)
    turn.say("Done thinking.")


@word("!busy")
@word("!lost")
@word("!late")
@word("!after")
async def taken(turn, argument):
    """What is special is the prompt's receipt, which `prompt.submit` gives."""
    turn.say("I have it.")


@word("!slow")
async def slow(turn, argument):
    for second in range(int(argument or 30)):
        turn.say(f"{second + 1} ")
        await asyncio.sleep(1)


@word("!hold")
async def hold(turn, argument):
    """Works until the user steers or stops it, however long that takes."""
    turn.say("Working.")
    while not turn.steered:
        await asyncio.sleep(0.05)


@word("!fail")
async def fail(turn, argument):
    if argument == "images":
        route = turn.session.route
        count = {"limit": 5, "request_image_count": 7, "provider": route.provider, "model": route.model,
                 "provider_error": "too many images: 7 of 5", "automatic_retry": False,
                 "recovery": "reduce_images_or_compact_and_retry"}
        raise TurnFailed("too many images: 7 of 5", failure_reason="image_count_limit", image_count_limit=count)
    raise TurnFailed(FAILURES.get(argument, f"Error: {argument or 'the scene asks for a failure'}"))


@word("!drop")
async def drop(turn, argument):
    """Cuts the connection half-way, and ends once somebody is connected again."""
    lost = None
    for number in range(1, 7):
        while number == 6 and lost and turn.session.connection in (None, lost):
            await asyncio.sleep(0.05)
        turn.say(f"part {number} ")
        if number == 3 and turn.session.connection:
            lost = turn.session.connection
            lost.close()
        await asyncio.sleep(0.05)


@word("!stuck")
async def stuck(turn, argument):
    while True:
        try:
            await asyncio.Event().wait()
        except asyncio.CancelledError:
            pass  # that is the point


@word("!refuse")
async def refuse(turn, argument):
    raise Refused("This account may not use the model.")


@word("!refs")
async def refs(turn, argument):
    raise Refused("@ context injection refused: 900 tokens exceeds the 50% hard limit (500).")
